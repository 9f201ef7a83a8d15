// Plain JavaScript, since the scripts need it before anything is built.
import { createHash } from "node:crypto";
import { once } from "node:events";
import { createServer } from "node:net";
import { setTimeout as sleep } from "node:timers/promises";

/**
 * Listens on a name that only one process can hold. The system frees it when that process exits, even in a crash.
 * Returns null if the name is taken.
 * @param {string} name
 * @param {(socket: import("node:net").Socket) => void} [onConnection]
 */
export async function takeName(name, onConnection) {
  const server = createServer(onConnection);
  try {
    await once(server.listen(`\0${name}`), "listening");
    return server;
  } catch (error) {
    if (/** @type {NodeJS.ErrnoException} */ (error).code !== "EADDRINUSE") throw error;
    return null;
  }
}

/**
 * Lets only one process at a time work on this path. The others wait, and then find the work done.
 * @template T
 * @param {string} path
 * @param {() => Promise<T>} work
 */
export async function withLock(path, work) {
  const mark = createHash("sha256").update(path).digest("hex");
  let turn = await takeName(mark);
  while (!turn) {
    await sleep(100);
    turn = await takeName(mark);
  }
  try {
    return await work();
  } finally {
    turn.close();
  }
}
