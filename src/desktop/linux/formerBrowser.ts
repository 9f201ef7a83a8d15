import { readFileSync, readlinkSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";

/** Time to write down what it knows. */
const LIMIT_MS = 5000;
const LOOK_AGAIN_MS = 50;

/**
 * Waits for the browser of a program that has just ended. It can outlive that by a moment, or by more on a busy machine,
 * and a new browser on the same profile would leave its window to it.
 */
export async function formerBrowserGone(profile: string): Promise<void> {
  for (let waited = 0; waited < LIMIT_MS; waited += LOOK_AGAIN_MS) {
    if (browserOn(profile) === null) return;
    await sleep(LOOK_AGAIN_MS);
  }
  const hanging = browserOn(profile);
  try {
    if (hanging !== null) process.kill(hanging, "SIGKILL");
  } catch {
    // It has gone by itself in this moment.
  }
}

/** The browser notes "machine-process" in its profile. What it leaves behind when it crashes may name anybody by now. */
function browserOn(profile: string): number | null {
  try {
    const pid = Number(/\d+$/.exec(readlinkSync(join(profile, "SingletonLock")))?.[0]);
    const command = readFileSync(`/proc/${pid}/cmdline`, "utf8").split("\0");
    return command.includes(`--user-data-dir=${profile}`) ? pid : null;
  } catch {
    return null;
  }
}
