import { readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";

/** The crash handler writes a dump in "new" and moves it here when it is complete. */
const FINISHED = ["pending", "completed"];

/** Reads the dumps that the browser's crash handler has written, and removes them from its folder. */
export function takeCrashDumps(folder: string): Uint8Array<ArrayBuffer>[] {
  const files = FINISHED.flatMap((name) => filesIn(join(folder, name)));
  const dumps = files.filter((file) => file.endsWith(".dmp")).map((file) => readFileSync(file));
  for (const file of files) rmSync(file, { force: true });
  return dumps;
}

function filesIn(folder: string): string[] {
  try {
    return readdirSync(folder).map((name) => join(folder, name));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return [];
    throw error;
  }
}
