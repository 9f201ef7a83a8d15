import { existsSync, mkdirSync, readdirSync, renameSync, rmdirSync, statSync } from "node:fs";
import { dirname, join } from "node:path";

/**
 * Moves the models of earlier versions into `folder`, and returns the folder to use. Models are gigabytes, so they are
 * only renamed. Where that fails, as on another file system, they are used where they are. So are those of a program
 * that runs on other data than the user's, such as a test.
 */
export function adoptEarlierFolder(earlier: string, folder: string, mayMove = true): string {
  if (!existsSync(earlier)) return folder;
  try {
    if (mayMove) moveMissing(earlier, folder);
  } catch (error) {
    console.warn("[ai] the models can't be moved:", error);
  }
  if (!existsSync(folder)) return earlier;
  removeIfEmpty(join(earlier, "models"));
  // Earlier versions also made the three folders above it.
  for (let left = earlier, level = 0; level <= 3; left = dirname(left), level++) removeIfEmpty(left);
  return folder;
}

/** Moves whatever the target lacks. If it is interrupted, the next start moves the rest. */
function moveMissing(from: string, to: string): void {
  if (!existsSync(to)) {
    mkdirSync(dirname(to), { recursive: true });
    renameSync(from, to);
  } else if (statSync(from).isDirectory()) {
    for (const name of readdirSync(from)) moveMissing(join(from, name), join(to, name));
  }
}

function removeIfEmpty(folder: string): void {
  try {
    rmdirSync(folder);
  } catch {
    // It holds something, or is gone.
  }
}
