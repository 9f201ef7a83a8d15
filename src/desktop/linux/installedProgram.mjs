// Plain JavaScript, since the scripts hand over to an update before anything is built.
import { existsSync, readFileSync, realpathSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { nodeOf } from "./ownNode.mjs";

/**
 * Where an update lies. The folder that the program was first started from stays as it is.
 * @param {string} id
 */
export const installedProgram = (id) =>
  join(process.env.XDG_DATA_HOME || join(homedir(), ".local", "share"), id, "program");

/**
 * The version before the update, kept until that has shown its window. Empty where the program still ran from the
 * folder that it was first started from.
 * @param {string} id
 */
export const formerProgram = (id) => `${installedProgram(id)}.old`;

/**
 * The file that names the update that never showed its window.
 * @param {string} id
 */
export const failedUpdate = (id) => `${installedProgram(id)}.failed`;

/**
 * Puts the former version back after the update has ended with a failure; false when that had worked before.
 * @param {string} id
 */
export function takeBackUpdate(id) {
  const [installed, former] = [installedProgram(id), formerProgram(id)];
  if (!existsSync(former)) return false;
  writeFileSync(failedUpdate(id), fullVersionOf(installed));
  const gone = `${former}.gone`;
  rmSync(gone, { recursive: true, force: true });
  // Deleting takes long, and half an update would be started next time if the computer went off meanwhile.
  renameSync(installed, gone);
  renameSync(former, installed);
  rmSync(gone, { recursive: true, force: true });
  return true;
}

/**
 * Whether the program in `folder` is the installed update, and not somebody's own copy of the source.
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
 * The folder of the installed update, if it is newer than the program in `folder`. An update without a Node of its own
 * was compiled for whichever Node the system had then, and is passed over.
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
 * Tells the versions that are started from here which checkout they came from, unless `folder` is an update itself.
 * @param {string} id
 * @param {string} folder
 */
export function rememberCheckout(id, folder) {
  const isUpdate = isInstalled(id, folder) || isSameFolder(formerProgram(id), folder);
  if (!isUpdate) process.env.NUVELOMAIL_CHECKOUT ??= folder;
}

/** The folder that the user started the program from, if the start script has named it. */
export const rememberedCheckout = () => process.env.NUVELOMAIL_CHECKOUT;

/**
 * Without what marks an early version.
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
