// Plain JavaScript, since the scripts look for the browser before anything is built.
import { accessSync, constants, readFileSync, realpathSync, statSync } from "node:fs";
import { basename, delimiter, join } from "node:path";

const NAMES = [
  "chromium",
  "chromium-browser",
  "google-chrome",
  "google-chrome-stable",
  "microsoft-edge",
  "microsoft-edge-stable",
  "brave-browser",
];

/** The browser that draws the windows: the first one on the PATH. */
export function findBrowser(path = process.env.PATH) {
  return findProgram(NAMES, path, (path) => !isSnap(path));
}

/**
 * Returns the path of the first of these programs that exists and passes `fits`.
 * @param {string[]} names
 */
export function findProgram(names, path = process.env.PATH, fits = (/** @type {string} */ _path) => true) {
  const folders = (path ?? "").split(delimiter).filter(Boolean);
  const paths = names.flatMap((name) => folders.map((folder) => join(folder, name)));
  return paths.find((path) => isProgram(path) && fits(path)) ?? null;
}

/** @param {string} path */
function isProgram(path) {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

/**
 * A snap can't access hidden folders, including the one for its profile. Ubuntu's Chromium package is only a
 * script that starts the snap.
 * @param {string} path
 */
function isSnap(path) {
  if (basename(realpathSync(path)) === "snap") return true;
  return statSync(path).size < 10_000 && readFileSync(path, "latin1").includes("/snap/bin/");
}
