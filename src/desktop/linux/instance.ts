import { createHash } from "node:crypto";
import { connect } from "node:net";
import { resolve } from "node:path";
import { takeName } from "./systemName.mjs";

/**
 * One running program for a data folder. The first one listens under a name made of the folder's path; the system
 * frees that name when the process ends, however it ends. False when another process already has it: that one is told.
 */
export async function claimInstance(folder: string, onSecondStart: () => void): Promise<boolean> {
  const user = process.getuid?.() ?? 0;
  const name = createHash("sha256")
    .update(`${user}:${resolve(folder)}`)
    .digest("hex");
  const address = `nuvelo-mail-${name}`;
  const server = await takeName(address, (socket) => {
    socket.on("error", () => {});
    socket.end();
    onSecondStart();
  });
  if (server) {
    server.unref();
    return true;
  }
  const socket = connect(`\0${address}`);
  socket.on("error", () => {});
  socket.resume();
  await new Promise((done) => socket.on("close", done));
  return false;
}
