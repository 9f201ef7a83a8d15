import { createHash } from "node:crypto";
import { once } from "node:events";
import { createServer } from "node:net";
import { setTimeout as sleep } from "node:timers/promises";

/** Lets only one command at a time do this piece of work; the others wait, and then find it done. */
export async function inTurn(name, work) {
  const mark = createHash("sha256")
    .update(`${import.meta.dirname} ${name}`)
    .digest("hex");
  let turn = await take(mark);
  while (!turn) {
    await sleep(100);
    turn = await take(mark);
  }
  try {
    return await work();
  } finally {
    turn.close();
  }
}

/** Only one process can listen under a name, and the system frees it when that one ends, however it ends. */
async function take(mark) {
  const server = createServer();
  try {
    await once(server.listen(`\0${mark}`), "listening");
    return server;
  } catch (error) {
    if (error.code !== "EADDRINUSE") throw error;
    return null;
  }
}
