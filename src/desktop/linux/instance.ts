import { createHash } from "node:crypto";
import { existsSync, realpathSync } from "node:fs";
import { connect } from "node:net";
import { basename, dirname, join, resolve } from "node:path";
import { text } from "node:stream/consumers";
import { setTimeout as sleep } from "node:timers/promises";
import { takeName } from "./systemName.mjs";

const RUNNING = "running";
/** Covers the gap between a process exiting and its name being freed. Older versions never reply at all. */
const SILENT_TRIES = 5;
const TRY_AGAIN_MS = 100;

/** The socket name on which the instance for a data folder listens. */
export function addressOf(folder: string): string {
  const user = process.getuid?.() ?? 0;
  const name = createHash("sha256")
    .update(`${user}:${withoutLinks(resolve(folder))}`)
    .digest("hex");
  return `nuvelo-mail-${name}`;
}

/** Also works for a folder that doesn't exist yet. */
function withoutLinks(path: string): string {
  return existsSync(path) ? realpathSync(path) : join(withoutLinks(dirname(path)), basename(path));
}

/**
 * Allows one running instance per data folder. The first one listens on a name derived from the folder's path; the
 * system frees that name when the process exits, even in a crash. If another process has the name, notifies it and
 * returns false. If that process is quitting, its `onSecondStart` returns false, and the new one waits for it to exit
 * and takes over.
 */
export async function claimInstance(folder: string, onSecondStart: () => boolean): Promise<boolean> {
  const address = addressOf(folder);
  for (let tries = 0; tries < SILENT_TRIES; tries++) {
    const server = await takeName(address, (socket) => {
      socket.on("error", () => {});
      // Otherwise the connection stays open until this process exits.
      if (onSecondStart()) socket.end(RUNNING);
    });
    if (server) {
      server.unref();
      return true;
    }
    const answer = await text(connect(`\0${address}`)).catch(() => "");
    if (answer === RUNNING) return false;
    await sleep(TRY_AGAIN_MS);
  }
  return false;
}
