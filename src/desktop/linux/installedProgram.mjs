// Plain JavaScript, since the scripts hand over to an update before anything is built.
import { existsSync, mkdirSync, readFileSync, realpathSync, renameSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { nodeOf } from "./ownNode.mjs";

/**
 * The folder where an update is installed. The program's original folder is never changed.
 * @param {string} id
 */
export const installedProgram = (id) =>
  join(process.env.XDG_DATA_HOME || join(homedir(), ".local", "share"), id, "program");

/**
 * The version before the update, kept until the update has shown its window. Empty if that version ran from the
 * program's original folder.
 * @param {string} id
 */
export const previousProgram = (id) => `${installedProgram(id)}.old`;

/**
 * The file that names the update that never showed its window.
 * @param {string} id
 */
export const failedUpdate = (id) => `${installedProgram(id)}.failed`;

/**
 * Where versions are moved before they are deleted. Deleting is slow, and a power cut in the middle would leave half a
 * version to start.
 * @param {string} id
 */
const discardedPrograms = (id) => `${previousProgram(id)}.gone`;

/**
 * Moves a version out of the way. `deleteDiscarded` deletes it.
 * @param {string} id
 * @param {string} folder
 */
export function discard(id, folder) {
  const discarded = discardedPrograms(id);
  mkdirSync(discarded, { recursive: true });
  renameSync(folder, join(discarded, String(Date.now())));
}

/** @param {string} id */
export const deleteDiscarded = (id) => rm(discardedPrograms(id), { recursive: true, force: true });

/**
 * Goes back to the previous version after a failed start. False if the update has shown its window before: then the
 * previous version is gone.
 * @param {string} id
 */
export function rollBackUpdate(id) {
  const [installed, previous] = [installedProgram(id), previousProgram(id)];
  if (!existsSync(previous)) return false;
  writeFileSync(failedUpdate(id), fullVersionOf(installed));
  discard(id, installed);
  renameSync(previous, installed);
  return true;
}

/**
 * Whether the program in `folder` is the installed update rather than a checkout of the source.
 * @param {string} id
 * @param {string} folder
 */
export const isInstalled = (id, folder) => isSameFolder(installedProgram(id), folder);

/**
 * @param {string} a
 * @param {string} b
 */
const isSameFolder = (a, b) => existsSync(a) && realpathSync(a) === realpathSync(b);

/**
 * The folder of the installed update, if it is newer than the program in `folder`. An update without its own Node is
 * skipped, since it was compiled for whichever Node the system had at the time.
 * @param {string} id
 * @param {string} folder
 */
export function newerProgram(id, folder) {
  const installed = installedProgram(id);
  if (!existsSync(nodeOf(installed))) return null;
  const [there, here] = [versionOf(installed), versionOf(folder)];
  return there.localeCompare(here, "en", { numeric: true }) > 0 ? installed : null;
}

/**
 * Stores the checkout's folder in an environment variable, which every version that is started from here inherits. Does
 * nothing if `folder` is itself an update.
 * @param {string} id
 * @param {string} folder
 */
export function rememberCheckout(id, folder) {
  const isUpdate = isInstalled(id, folder) || isSameFolder(previousProgram(id), folder);
  if (!isUpdate) process.env.NUVELOMAIL_CHECKOUT ??= folder;
}

/** The folder that the user started the program from, if the start script has named it. */
export const rememberedCheckout = () => process.env.NUVELOMAIL_CHECKOUT;

/**
 * The version without its pre-release or build suffix.
 * @param {string} folder
 */
const versionOf = (folder) => fullVersionOf(folder).split(/[-+]/, 1)[0] ?? "";

/**
 * "" where there is no program, or one that a power failure has damaged.
 * @param {string} folder
 * @returns {string}
 */
export function fullVersionOf(folder) {
  try {
    return String(JSON.parse(readFileSync(join(folder, "package.json"), "utf8")).version);
  } catch {
    return "";
  }
}
