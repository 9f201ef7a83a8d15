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

/**
 * The browser that draws the windows: the first one on the PATH.
 * @returns {string | null}
 */
export function findBrowser(path = process.env.PATH) {
  return findPrograms(NAMES, path).find((place) => !isSnap(place)) ?? null;
}

/**
 * Where programs of these names lie, the first name's places first.
 * @param {string[]} names
 */
export function findPrograms(names, path = process.env.PATH) {
  const folders = (path ?? "").split(delimiter).filter(Boolean);
  return names.flatMap((name) => folders.map((folder) => join(folder, name))).filter(isProgram);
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
 * A snap is kept from hidden folders, and so from the one with its profile. Ubuntu's package of Chromium is but a
 * script that starts the snap.
 * @param {string} path
 */
function isSnap(path) {
  if (basename(realpathSync(path)) === "snap") return true;
  return statSync(path).size < 10_000 && readFileSync(path, "latin1").includes("/snap/bin/");
}
