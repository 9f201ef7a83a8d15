import { monitorEventLoopDelay } from "node:perf_hooks";
import { setTimeout as pause } from "node:timers/promises";

/** Measures how long `work` takes, and the longest time for which it blocks this thread (in ms). */
export async function watched(work: () => Promise<void>): Promise<{ seconds: number; stall: number }> {
  const delays = monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  const startedAt = performance.now();
  await work();
  const seconds = (performance.now() - startedAt) / 1000;
  await pause(20);
  delays.disable();
  return { seconds, stall: Math.round(delays.max / 1e6) };
}
