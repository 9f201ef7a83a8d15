// Plain JavaScript, since the scripts need it before anything is built.
import { spawn } from "node:child_process";
import { once } from "node:events";

/**
 * Lets only one process at a time work in this folder. The others wait, and then find the work done. The system
 * releases the lock when the process exits, even in a crash, and only users who can read the folder can take it.
 * @template T
 * @param {string} folder
 * @param {() => T | Promise<T>} work
 */
export async function withLock(folder, work) {
  // `cat` runs once the folder is locked, and holds the lock until its input ends.
  const holder = spawn("flock", [folder, "cat"], { stdio: ["pipe", "pipe", "inherit"] });
  holder.stdin.write("locked");
  const ended = once(holder, "close").then(() => null);
  const locked = await Promise.race([once(holder.stdout, "data"), ended]);
  if (!locked) throw new Error(`The folder ${folder} can't be locked`);
  try {
    return await work();
  } finally {
    holder.stdin.end();
  }
}
