import { randomBytes } from "node:crypto";
import { closeSync, fsyncSync, openSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";

const RENAME_TRIES = 7;
const RENAME_PAUSE_MS = 15;
/** The errors while another program, such as a virus scanner or a backup, has the file open. */
const HELD_OPEN = new Set(["EPERM", "EBUSY", "EACCES"]);

function sleepSync(milliseconds: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, milliseconds);
}

export function renameWithRetry(from: string, to: string): void {
  for (let tries = 1; ; tries++) {
    try {
      renameSync(from, to);
      return;
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException;
      if (tries === RENAME_TRIES || code === undefined || !HELD_OPEN.has(code)) throw error;
      sleepSync(RENAME_PAUSE_MS * tries);
    }
  }
}

export function flushFile(path: string): void {
  const file = openSync(path, "r+");
  try {
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}

/** Makes a rename in the folder durable. Does nothing on systems that can't flush a folder. */
export function flushFolderOf(path: string): void {
  try {
    const folder = openSync(dirname(path), "r");
    try {
      fsyncSync(folder);
    } finally {
      closeSync(folder);
    }
  } catch {
    // The file itself is flushed; only the moment of the rename is less certain.
  }
}

/** Replaces a file so that a reader, or a start after a power cut, sees the old or the new content whole. */
export function writeFileDurable(path: string, bytes: Uint8Array): void {
  const temporary = `${path}.${process.pid}.${randomBytes(4).toString("hex")}.tmp`;
  try {
    writeFileSync(temporary, bytes, { mode: 0o600, flush: true });
    renameWithRetry(temporary, path);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
  flushFolderOf(path);
}
