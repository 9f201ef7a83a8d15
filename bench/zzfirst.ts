import { Session } from "node:inspector/promises";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { setTimeout as pause } from "node:timers/promises";
import { eventually, TestEngine } from "../test/fixtures/engine";
import { fillMaildir } from "../test/servers/fillMaildir";
import { startMailServers } from "../test/servers/mailServers";

export async function run({ messages = 20_000 }: { messages?: number } = {}) {
  const servers = await startMailServers();
  const program = new TestEngine();
  const session = new Session();
  session.connect();
  const gaps: [number, number][] = [];
  let on = true;
  let last = process.hrtime.bigint();
  const beat = () => {
    const now = process.hrtime.bigint();
    if (now - last > 20_000_000n) gaps.push([Number(last / 1000n), Number(now / 1000n)]);
    last = process.hrtime.bigint();
    if (on) setImmediate(beat);
  };
  try {
    const user = servers.addUser("large");
    fillMaildir(servers.maildir(user), messages, { minutesApart: 5 });
    program.engine.startAll();
    await session.post("Profiler.enable");
    await session.post("Profiler.setSamplingInterval", { interval: 500 });
    await session.post("Profiler.start");
    beat();
    const delays = monitorEventLoopDelay({ resolution: 1 });
    delays.enable();
    const t = performance.now();
    const times: number[] = [];
    const adding = program.addAccount(servers, user, { limitMs: 120000 });
    let over = false;
    const done = adding.then(async () => {
      await eventually(() => program.engine.sorting.status().phase === "done", 100000);
      over = true;
    });
    while (!over) {
      const due = performance.now() + 50;
      await pause(50);
      program.engine.messages.list({ role: "inbox" });
      times.push(performance.now() - due);
    }
    await done;
    delays.disable();
    on = false;
    const ms = Math.round(performance.now() - t);
    const { profile } = await session.post("Profiler.stop");
    const nodes = new Map(profile.nodes.map((n) => [n.id, n]));
    const parent = new Map<number, number>();
    for (const n of profile.nodes) for (const c of n.children ?? []) parent.set(c, n.id);
    const stamps: number[] = [];
    let at = profile.startTime;
    for (const d of profile.timeDeltas!) stamps.push((at += d));
    for (const [from, to] of gaps.sort((a, b) => b[1] - b[0] - a[1] + a[0]).slice(0, 8)) {
      const count = new Map<string, number>();
      for (let i = 0; i < stamps.length; i++) {
        if (stamps[i]! < from || stamps[i]! > to) continue;
        const seen = new Set<string>();
        for (let id: number | undefined = profile.samples![i]!; id; id = parent.get(id)) {
          const f = nodes.get(id)!.callFrame;
          const key = `${f.functionName}:${f.lineNumber}`;
          if (!seen.has(key)) count.set(key, (count.get(key) ?? 0) + 1);
          seen.add(key);
        }
      }
      const top = [...count]
        .sort((a, b) => b[1] - a[1])
        .slice(0, 16)
        .map(([k, n]) => `${k}=${n}`)
        .join(" ");
      console.error(
        Math.round((to - from) / 1000),
        "ms at",
        Math.round((from - profile.startTime) / 1000),
        top,
      );
    }
    times.sort((a, b) => a - b);
    return {
      ms,
      stall: Math.round(delays.max / 1e6),
      p95: Math.round(times[Math.floor(times.length * 0.95)]!),
      gaps: gaps.length,
    };
  } finally {
    await program.close();
    await servers.stop();
  }
}
