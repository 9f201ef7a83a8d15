import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { accountOn, RunningProgram } from "./runProgram";
import { startMailServers } from "./servers/mailServers";
import { fillMailbox } from "./servers/sampleMail";

/** Runs the real program on a throw-away mailbox, to try it out or to check a change by hand. */
async function demo(): Promise<void> {
  const servers = await startMailServers();
  const userData = mkdtempSync(join(tmpdir(), "nuvelo-demo-"));
  const [anna] = servers.users;
  await fillMailbox(servers, anna!);
  const program = await RunningProgram.start({
    userData,
    ca: servers.caPath,
    args: process.argv.slice(2),
  });
  for (const signal of ["SIGINT", "SIGTERM"] as const) process.on(signal, () => void program.stop());
  const ended = once(program.core, "exit");
  await program.ask("accounts", "add", accountOn(servers, anna!, "Anna Berger"));
  const { notifications } = await program.ask("settings", "get");
  await program.ask("settings", "set", { notifications: { ...notifications, keepRunning: false } });
  // Starting without an account opened the wizard, which is no longer needed.
  await program.page.reload();
  console.log("The demo mailbox is open. Close its window to end it.");
  await ended;
  await servers.stop();
  rmSync(userData, { recursive: true, force: true });
  process.exit(0);
}

await demo();
