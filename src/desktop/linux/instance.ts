import { createHash } from "node:crypto";
import { existsSync, realpathSync } from "node:fs";
import { connect } from "node:net";
import { basename, dirname, join, resolve } from "node:path";
import { text } from "node:stream/consumers";
import { setTimeout as sleep } from "node:timers/promises";
import { takeName } from "./systemName.mjs";

const RUNNING = "running";
/** For the moment between the end of a process and that of its name; also, earlier versions never say that they run. */
const SILENT_TRIES = 5;
const TRY_AGAIN_MS = 100;

/** The name under which the program on a data folder listens. */
export function addressOf(folder: string): string {
  const user = process.getuid?.() ?? 0;
  const name = createHash("sha256")
    .update(`${user}:${withoutLinks(resolve(folder))}`)
    .digest("hex");
  return `nuvelo-mail-${name}`;
}

/** Also for a folder that doesn't exist yet. */
function withoutLinks(path: string): string {
  return existsSync(path) ? realpathSync(path) : join(withoutLinks(dirname(path)), basename(path));
}

/**
 * One running program for a data folder. The first one listens under a name made of the folder's path; the system
 * frees that name when the process ends, however it ends. False when another process already has it: that one is told.
 * If that one is just ending, its `onSecondStart` returns false; the new one then waits for its end and takes over.
 */
export async function claimInstance(folder: string, onSecondStart: () => boolean): Promise<boolean> {
  const address = addressOf(folder);
  for (let tries = 0; tries < SILENT_TRIES; tries++) {
    const server = await takeName(address, (socket) => {
      socket.on("error", () => {});
      // Otherwise the line stays open for as long as this process lives.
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
