import { createHash } from "node:crypto";
import { connect, createServer } from "node:net";
import { resolve } from "node:path";

/**
 * One running program for a data folder. The first one listens under a name made of the folder's path; the system
 * frees that name when the process ends, however it ends. False when another process already has it: that one is told.
 */
export async function claimInstance(folder: string, onSecondStart: () => void): Promise<boolean> {
  const user = process.getuid?.() ?? 0;
  const name = createHash("sha256")
    .update(`${user}:${resolve(folder)}`)
    .digest("hex");
  const address = `\0nuvelo-mail-${name}`;
  const server = createServer((socket) => {
    socket.on("error", () => {});
    socket.end();
    onSecondStart();
  });
  return new Promise((done, reject) => {
    server.once("error", (error: NodeJS.ErrnoException) => {
      if (error.code !== "EADDRINUSE") return reject(error);
      const socket = connect(address);
      socket.on("error", () => {});
      socket.on("close", () => done(false));
      socket.resume();
    });
    server.unref().listen(address, () => done(true));
  });
}
