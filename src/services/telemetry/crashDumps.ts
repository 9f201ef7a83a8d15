import { existsSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";

/** The crash handler writes a dump in "new" and moves it here when it is complete. */
const FINISHED = ["pending", "completed"];

/** Reads the dumps that the browser's crash handler has written, and removes them from its folder. */
export function takeCrashDumps(folder: string): Uint8Array<ArrayBuffer>[] {
  const folders = FINISHED.map((name) => join(folder, name)).filter(existsSync);
  const files = folders.flatMap((path) => readdirSync(path).map((name) => join(path, name)));
  const dumps = files.filter((file) => file.endsWith(".dmp")).map((file) => readFileSync(file));
  for (const file of files) rmSync(file, { force: true });
  return dumps;
}
