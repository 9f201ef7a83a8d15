import { createHash } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import { takeName } from "../../src/desktop/linux/systemName.mjs";

/** Lets only one command at a time do this piece of work; the others wait, and then find it done. */
export async function inTurn(name, work) {
  const mark = createHash("sha256")
    .update(import.meta.dirname)
    .update(name)
    .digest("hex");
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
