import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { findProgram } from "../../src/desktop/linux/findBrowser.mjs";
import { withLock } from "../../src/desktop/linux/lock.mjs";
import { nodeOf } from "../../src/desktop/linux/ownNode.mjs";
import { exitWithError, readJson, root } from "./install.mjs";

const MODULES = join(root, "node_modules");
/** Holds the hash of the lock file whose packages are installed. */
const stampOf = (folder) => join(folder, "node_modules", ".installed");
const STAMP = stampOf(root);
const BOOTSTRAP = join(root, ".cache", "bootstrap");
const NPM_OPTIONS = [
  "--ignore-scripts",
  // The user's npm settings, or NODE_ENV, could otherwise leave these out.
  "--include=dev",
  "--include=optional",
  "--engine-strict=false",
  "--package-lock",
  "--no-audit",
  "--no-fund",
  "--no-update-notifier",
  "--loglevel=error",
];

/** Installs the packages of the lock file, Node among them. Returns whether there was anything to do. */
export function ensurePackages() {
  const node = nodeOf(root);
  const hash = createHash("sha256")
    .update(readFileSync(join(root, "package-lock.json")))
    .digest("hex");
  return withLock(root, () => {
    if (existsSync(node) && existsSync(STAMP) && readFileSync(STAMP, "utf8") === hash) return false;
    console.log("Installing packages…");
    // Unlike `ci`, `install` keeps the installed Node if it fails, and the login entry needs that Node.
    if (npmOf(root)) runNpm(npmOf(root), root, "install", "--no-save");
    else installAfresh();
    writeFileSync(STAMP, hash);
    return true;
  });
}

/** Makes the next command check the packages again: npm doesn't report an optional one that it failed to download. */
export function invalidatePackages() {
  rmSync(STAMP, { force: true });
}

function installAfresh() {
  if (process.platform !== "linux" || !["x64", "arm64"].includes(process.arch))
    exitWithError("Nuvelo Mail runs only on Linux, on x64 and arm64 processors.");
  runNpm(npmOfRunningProgram() ?? fetchNpm(), root, "ci");
  rmSync(BOOTSTRAP, { recursive: true, force: true });
  requireNpm(root);
}

/**
 * Has the system's npm fetch our Node and npm, with the lock file's hashes, and nothing else: old versions of npm can't
 * read all of the lock file, and skip optional packages that want a newer Node than the system's.
 */
function fetchNpm() {
  const { packages } = readJson("package-lock.json");
  const names = [`node-linux-${process.arch}`, "npm"];
  const dependencies = Object.fromEntries(
    names.map((name) => [name, packages[`node_modules/${name}`].version]),
  );
  const entries = Object.entries(packages).filter(([path]) => names.includes(path.split("/")[1]));
  const lock = { lockfileVersion: 3, packages: { "": { dependencies }, ...Object.fromEntries(entries) } };
  mkdirSync(BOOTSTRAP, { recursive: true });
  writeFileSync(join(BOOTSTRAP, "package.json"), JSON.stringify({ dependencies }));
  writeFileSync(join(BOOTSTRAP, "package-lock.json"), JSON.stringify(lock));
  runNpm(systemNpm(), BOOTSTRAP, "ci");
  return requireNpm(BOOTSTRAP);
}

function requireNpm(folder) {
  return npmOf(folder) ?? exitWithError("The Node.js package could not be downloaded; please try again.");
}

/** The command for the npm that is installed in this folder, or null. */
function npmOf(folder) {
  const command = [nodeOf(folder), join(folder, "node_modules", "npm", "bin", "npm-cli.js")];
  return command.every(existsSync) ? command : null;
}

/** The running version installs an update with its own npm, since a login session may have none on its PATH. */
function npmOfRunningProgram() {
  const folder = join(process.execPath, "..", "..", "..", "..");
  return existsSync(stampOf(folder)) ? npmOf(folder) : null;
}

function systemNpm() {
  const npm = findProgram(["npm"], process.env.PATH, (place) => !place.startsWith(MODULES));
  return npm ? [npm] : exitWithError("Installing Nuvelo Mail needs npm, and there is none on the PATH.");
}

function runNpm([program, ...script], cwd, ...args) {
  const options = { cwd, encoding: "utf8", maxBuffer: Infinity };
  const npm = spawnSync(program, [...script, ...args, ...NPM_OPTIONS], options);
  if (npm.status === 0) return;
  const errors = npm.stderr || `npm ended with ${npm.error ?? npm.signal ?? npm.status}`;
  exitWithError(`${errors}\nThe packages could not be installed; the lines above say why.`);
}
