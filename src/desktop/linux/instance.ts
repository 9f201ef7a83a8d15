import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { chmodSync, linkSync, mkdirSync, openSync, rmSync } from "node:fs";
import { connect, createServer, type Server } from "node:net";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { setImmediate as nextTurn, setTimeout as sleep } from "node:timers/promises";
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
  // A socket's address has room for 108 bytes only, so it names the folder by its descriptor, which stays open.
  const folderPath = join("/proc/self/fd", String(openSync(folder, "r")));
  const address = join(folderPath, SOCKET);
  const server = createServer(async (socket) => {
    socket.on("error", () => {});
    // A signal to quit that arrives at the same moment is handled only in the next turn of the event loop.
    await nextTurn();
    await nextTurn();
    // Otherwise the connection stays open until this process exits.
    if (onSecondStart()) socket.end(RUNNING);
  });
  while (!(await listen(server, folderPath))) {
    const state = await notify(address);
    if (state === "running") return false;
    if (state === "quitting") await sleep(TRY_AGAIN_MS);
    if (state === "crashed")
      await withLock(folder, async () => {
        // Another start may have replaced the socket meanwhile.
        if ((await notify(address)) === "crashed") rmSync(address);
      });
  }
  server.unref();
  process.on("exit", () => rmSync(address, { force: true }));
  return true;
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

/**
 * False if there is a socket already. Ours gets its name only once it listens, so one that refuses connections
 * always belongs to a process that has crashed.
 */
async function listen(server: Server, folderPath: string): Promise<boolean> {
  const unnamed = join(folderPath, randomUUID());
  await once(server.listen(unnamed), "listening");
  try {
    linkSync(unnamed, join(folderPath, SOCKET));
    rmSync(unnamed);
    return true;
  } catch (error) {
    // This also removes the file.
    server.close();
    if ((error as NodeJS.ErrnoException).code === "EEXIST") return false;
    throw error;
  }
}

/** Tells the running instance of this start, and returns what became of that instance. */
async function notify(address: string): Promise<"running" | "quitting" | "crashed" | "gone"> {
  const socket = connect(address);
  try {
    await once(socket, "connect");
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code === "ECONNREFUSED") return "crashed";
    if (code === "ENOENT") return "gone";
    throw error;
  }
  return (await text(socket).catch(() => "")) === RUNNING ? "running" : "quitting";
}
