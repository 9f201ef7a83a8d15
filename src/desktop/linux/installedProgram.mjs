// Plain JavaScript, since the scripts hand over to an update before anything is built.
import { existsSync, readFileSync, realpathSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";

/**
 * Where an update lies. The folder that the program was first started from stays as it is.
 * @param {string} id
 */
export const installedProgram = (id) =>
  join(process.env.XDG_DATA_HOME || join(homedir(), ".local", "share"), id, "program");

/**
 * Whether the program in `folder` is the installed update, and not somebody's own copy of the source.
 * @param {string} id
 * @param {string} folder
 */
export function isInstalled(id, folder) {
  const installed = installedProgram(id);
  return existsSync(installed) && realpathSync(installed) === realpathSync(folder);
}

/**
 * The folder of the installed update, if it is newer than the program in `folder`.
 * @param {string} id
 * @param {string} folder
 */
export function newerProgram(id, folder) {
  const installed = installedProgram(id);
  const [there, here] = [versionOf(installed), versionOf(folder)];
  return there.localeCompare(here, "en", { numeric: true }) > 0 ? installed : null;
}

/**
 * Without what marks an early version; "" where there is no program, or one that a power failure has damaged.
 * @param {string} folder
 * @returns {string}
 */
function versionOf(folder) {
  try {
    return JSON.parse(readFileSync(join(folder, "package.json"), "utf8")).version.split(/[-+]/, 1)[0];
  } catch {
    return "";
  }
}
