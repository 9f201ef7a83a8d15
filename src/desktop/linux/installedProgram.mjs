// Plain JavaScript, since the scripts hand over to an update before anything is built.
import { existsSync, mkdirSync, readFileSync, realpathSync, renameSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { nodeOf } from "./ownNode.mjs";

/** Where programs keep their data for this user. */
export const dataHome = () => process.env.XDG_DATA_HOME || join(homedir(), ".local", "share");

/**
 * The folder where an update is installed. The program's original folder is never changed.
 * @param {string} programId
 */
export const installedProgram = (programId) => join(dataHome(), programId, "program");

/**
 * The version before the update, kept until the update has shown its window. Empty if that version ran from the
 * program's original folder.
 * @param {string} programId
 */
export const previousProgram = (programId) => `${installedProgram(programId)}.old`;

/**
 * The file that names the update that never showed its window.
 * @param {string} programId
 */
export const failedUpdateFile = (programId) => `${installedProgram(programId)}.failed`;

/**
 * Where versions are moved before they are deleted. Deleting is slow, and a power cut in the middle would leave half a
 * version to start.
 * @param {string} programId
 */
const discardedPrograms = (programId) => `${previousProgram(programId)}.gone`;

/**
 * Moves a version out of the way. `deleteDiscardedPrograms` deletes it.
 * @param {string} programId
 * @param {string} folder
 */
export function discard(programId, folder) {
  const discarded = discardedPrograms(programId);
  mkdirSync(discarded, { recursive: true });
  renameSync(folder, join(discarded, String(Date.now())));
}

/** @param {string} programId */
export const deleteDiscardedPrograms = (programId) =>
  rm(discardedPrograms(programId), { recursive: true, force: true });

/**
 * Goes back to the previous version after a failed start. False if the update has shown its window before: then the
 * previous version is gone.
 * @param {string} programId
 */
export function rollBackUpdate(programId) {
  const [installed, previous] = [installedProgram(programId), previousProgram(programId)];
  if (!existsSync(previous)) return false;
  writeFileSync(failedUpdateFile(programId), fullVersionOf(installed));
  discard(programId, installed);
  renameSync(previous, installed);
  return true;
}

/**
 * Whether the program in `folder` is the installed update rather than a checkout of the source.
 * @param {string} programId
 * @param {string} folder
 */
export const isInstalledUpdate = (programId, folder) => isSameFolder(installedProgram(programId), folder);

/**
 * @param {string} a
 * @param {string} b
 */
const isSameFolder = (a, b) => existsSync(a) && realpathSync(a) === realpathSync(b);

/**
 * The folder of the installed update, if it is newer than the program in `folder`. An update without its own Node is
 * skipped, since it was compiled for whichever Node the system had at the time.
 * @param {string} programId
 * @param {string} folder
 */
export function newerProgram(programId, folder) {
  const installed = installedProgram(programId);
  if (!existsSync(nodeOf(installed))) return null;
  const [there, here] = [versionOf(installed), versionOf(folder)];
  return there.localeCompare(here, "en", { numeric: true }) > 0 ? installed : null;
}

/**
 * Stores the checkout's folder in an environment variable, which every version that is started from here inherits. Does
 * nothing if `folder` is itself an update.
 * @param {string} programId
 * @param {string} folder
 */
export function rememberCheckout(programId, folder) {
  const isUpdate = isInstalledUpdate(programId, folder) || isSameFolder(previousProgram(programId), folder);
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
