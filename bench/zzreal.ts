import { execFileSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startDisplay } from "../test/display";
import { accountOn, RunningProgram } from "../test/runProgram";
import { fillMaildir } from "../test/servers/fillMaildir";
import { startMailServers } from "../test/servers/mailServers";

export async function run({ messages = 20_000 }: { messages?: number } = {}) {
  const servers = await startMailServers();
  const display = await startDisplay();
  const userData = mkdtempSync(join(tmpdir(), "nuvelo-real-"));
  const out = `${userData}.json`;
  const user = servers.addUser("large");
  fillMaildir(servers.maildir(user), messages, { minutesApart: 5 });
  const program = await RunningProgram.start({
    userData, display: display.display, ca: servers.caPath,
    env: { NODE_OPTIONS: "--import /tmp/mon.mjs", MON_OUT: out },
  });
  try {
    execFileSync("renice", ["-n", "-18", "-p", String(program.core.pid)]);
    await program.page.waitForTimeout(3000);
    const started = JSON.parse(readFileSync(out, "utf8"));
    await program.ask("accounts", "add", accountOn(servers, user, "Large"));
    const result = await program.page.evaluate(async (count) => {
      const { mail } = globalThis as any;
      const times: number[] = [];
      const began = performance.now();
      let full = 0;
      while (performance.now() - began < 120000) {
        const t = performance.now();
        await mail.messages.list({ role: "inbox" });
        times.push(performance.now() - t);
        await new Promise((r) => setTimeout(r, 50));
        if (times.length % 10 === 0) {
          const [account] = await mail.accounts.list();
          const folders = await mail.folders.list(account.id);
          if (folders.find((f: any) => f.role === "inbox")?.totalCount === count) full ||= performance.now() - began;
          if (full && performance.now() - began > full + 8000) break;
        }
      }
      times.sort((a, b) => a - b);
      return { full: Math.round(full), p95: Math.round(times[Math.floor(times.length * 0.95)]!), max: Math.round(times.at(-1)!) };
    }, messages);
    return { result, started, worst: JSON.parse(readFileSync(out, "utf8")).slice(started.length).join(" ") };
  } finally {
    await program.stop();
    await display.stop();
    await servers.stop();
    rmSync(userData, { recursive: true, force: true });
  }
}
