import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { startDisplay } from "../test/display";
import { accountOn, RunningProgram } from "../test/runProgram";
import { fillMaildir } from "../test/servers/fillMaildir";
import { startMailServers } from "../test/servers/mailServers";

const MS_PER_TICK = 10;

/** Measures what the program costs while nothing happens, beside one without its watchdog. */
export async function run({ mails = 1500, settleSeconds = 60, seconds = 180 } = {}) {
  const servers = await startMailServers();
  const display = await startDisplay();
  const folder = mkdtempSync(join(tmpdir(), "nuvelo-idle-"));
  const user = servers.addUser();
  fillMaildir(servers.maildir(user), mails, { minutesApart: 1 });
  const start = async (name: string, env: Record<string, string>) => {
    const program = await RunningProgram.start({
      userData: join(folder, name),
      display: display.display,
      ca: servers.caPath,
      env,
    });
    await program.ask("accounts", "add", accountOn(servers, user, "Ann Lee"));
    await program.page.reload();
    await program.page.locator("[role=row]").first().click();
    // The measuring tools would keep the window busy.
    await program.browser.close();
    return program;
  };
  const programs = [
    await start("watched", {}),
    await start("unwatched", { NUVELOMAIL_TEST_NO_WATCHDOG: "1" }),
  ];
  try {
    await pause(settleSeconds * 1000);
    const before = programs.map(({ core }) => usedMs(core.pid!));
    await pause(seconds * 1000);
    const [watched, unwatched] = programs.map(({ core }, n) => {
      const percent = (usedMs(core.pid!) - before[n]!) / (seconds * 10);
      return Number(percent.toFixed(2));
    });
    return {
      figures: { "processor while idle, %": watched },
      beside: { "without a watchdog, %": unwatched },
    };
  } finally {
    for (const program of programs) await program.stop();
    await display.stop();
    await servers.stop();
    rmSync(folder, { recursive: true, force: true });
  }
}

/** The processor time of a process and all of its descendants, as far as they are still running. */
function usedMs(root: number): number {
  const processes = readdirSync("/proc")
    .filter((name) => /^\d+$/.test(name))
    .flatMap((pid) => {
      try {
        const stat = readFileSync(`/proc/${pid}/stat`, "utf8");
        const fields = stat.slice(stat.lastIndexOf(")") + 2).split(" ");
        const ticks = Number(fields[11]) + Number(fields[12]);
        return [{ pid: Number(pid), parent: Number(fields[1]), ms: ticks * MS_PER_TICK }];
      } catch {
        return []; // It has just exited.
      }
    });
  const sum = (pid: number): number =>
    (processes.find((found) => found.pid === pid)?.ms ?? 0) +
    processes.filter(({ parent }) => parent === pid).reduce((total, child) => total + sum(child.pid), 0);
  return sum(root);
}
