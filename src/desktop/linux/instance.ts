import { once } from "node:events";
import { chmodSync, mkdirSync, openSync, rmSync } from "node:fs";
import { connect, createServer } from "node:net";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { setTimeout as sleep } from "node:timers/promises";
import { withLock } from "./lock.mjs";

const SOCKET = "SingletonSocket";
const RUNNING = "running";
const TRY_AGAIN_MS = 100;

/**
 * Allows one running instance per data folder. The first one listens on a socket in that folder, which no other user
 * can reach. A later one notifies it, and gets false. If the first one is quitting, its `onSecondStart` returns false,
 * and the later one waits for it to exit and takes over.
 */
export async function claimInstance(folder: string, onSecondStart: () => boolean): Promise<boolean> {
  makePrivate(folder);
  // A socket's address has room for 108 bytes only, so the folder is named by its number. It stays open from now on.
  const address = join("/proc/self/fd", String(openSync(folder, "r")), SOCKET);
  return withLock(folder, async () => {
    let reply = await notify(address);
    while (reply === "") {
      await sleep(TRY_AGAIN_MS);
      reply = await notify(address);
    }
    if (reply === RUNNING) return false;
    // A crash leaves the socket behind.
    rmSync(address, { force: true });
    const server = createServer((socket) => {
      socket.on("error", () => {});
      // Otherwise the connection stays open until this process exits.
      if (onSecondStart()) socket.end(RUNNING);
    });
    await once(server.listen(address), "listening");
    server.unref();
    return true;
  });
}

/** Even the names of attachments are nobody else's business. */
function makePrivate(folder: string): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  try {
    chmodSync(folder, 0o700);
  } catch (error) {
    console.error("[desktop] other users may be able to read the data folder:", error);
  }
}

/** What the running instance replies, "" if it exits instead; null if there is none. */
async function notify(address: string): Promise<string | null> {
  const socket = connect(address);
  try {
    await once(socket, "connect");
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code === "ENOENT" || code === "ECONNREFUSED") return null;
    throw error;
  }
  return text(socket).catch(() => "");
}
