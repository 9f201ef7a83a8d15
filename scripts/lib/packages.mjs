import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { findProgram } from "../../src/desktop/linux/findBrowser.mjs";
import { nodeOf } from "../../src/desktop/linux/ownNode.mjs";
import { withLock } from "../../src/desktop/linux/systemName.mjs";
import { giveUp, root } from "./install.mjs";

const MODULES = join(root, "node_modules");
/** Holds the hash of the lock file whose packages are installed. */
const STAMP = join(MODULES, ".installed");
const OPTIONS = [
  "--ignore-scripts",
  // The user's own settings, or NODE_ENV, may tell npm otherwise.
  "--include=dev",
  "--include=optional",
  "--engine-strict=false",
  "--package-lock",
  "--no-audit",
  "--no-fund",
  "--loglevel=error",
];

/** Installs the packages of the lock file, Node among them. Returns whether there was anything to do. */
export function ensurePackages() {
  const node = nodeOf(root);
  const hash = createHash("sha256")
    .update(readFileSync(join(root, "package-lock.json")))
    .digest("hex");
  return withLock(MODULES, () => {
    if (existsSync(node) && existsSync(STAMP) && readFileSync(STAMP, "utf8") === hash) return false;
    console.log("Installing packages…");
    if (!npmBeside(node)) installRuntime();
    // npm silently skips optional packages that want a newer Node than it runs on, so ours has the last word.
    // Unlike `ci`, this keeps the installed Node if it fails: the login entry needs it.
    runNpm(npmBeside(node), "install", "--no-save");
    writeFileSync(STAMP, hash);
    return true;
  });
}

/** Makes the next command check the packages again: npm doesn't report an optional one that it failed to download. */
export function distrustPackages() {
  rmSync(STAMP, { force: true });
}

function installRuntime() {
  if (process.platform !== "linux" || !["x64", "arm64"].includes(process.arch))
    giveUp("Nuvelo Mail runs only on Linux, on x64 and arm64 processors.");
  // An update is installed by the running version's npm, since a login session may have none on its PATH.
  runNpm(npmBeside(process.execPath) ?? systemNpm(), "ci");
  if (!npmBeside(nodeOf(root))) giveUp("The Node.js package could not be downloaded; please try again.");
}

/** The command for the npm that was installed together with this Node, or null. */
function npmBeside(node) {
  const npm = join(node, "..", "..", "..", "npm", "bin", "npm-cli.js");
  return existsSync(node) && existsSync(npm) ? [node, npm] : null;
}

function systemNpm() {
  const npm = findProgram(["npm"], process.env.PATH, (place) => !place.startsWith(MODULES));
  return npm ? [npm] : giveUp("Installing Nuvelo Mail needs npm, and there is none on the PATH.");
}

function runNpm([program, ...script], ...args) {
  const options = { cwd: root, encoding: "utf8", maxBuffer: Infinity };
  const npm = spawnSync(program, [...script, ...args, ...OPTIONS], options);
  if (npm.status === 0) return;
  const errors = npm.stderr || `npm ended with ${npm.error ?? npm.signal ?? npm.status}`;
  giveUp(`${errors}\nThe packages could not be installed; the lines above say why.`);
}
