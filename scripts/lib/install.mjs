import { execFileSync, spawnSync } from "node:child_process";
import { accessSync, constants, existsSync, readFileSync } from "node:fs";
import { delimiter, dirname, join } from "node:path";
import { inTurn } from "./turns.mjs";

export const root = join(import.meta.dirname, "..", "..");

/** Ends the command with one line for the person who typed it. */
export function giveUp(message) {
  console.error(message);
  process.exit(1);
}

/** Installs the packages of the lock file, unless those there are the ones it names. */
export async function ensurePackages() {
  await inTurn("installing", () => {
    if (packagesAreThere()) return;
    console.log("Installing packages (a few minutes the first time)…");
    if (installPackages()) return;
    if (!findProgram("make") || !findProgram("g++") || !findProgram("python3")) {
      // Without a ready-made build for this machine, the database is compiled here.
      ensureDebianPackages(["make", "g++", "python3"], "Compiling the database");
      if (installPackages()) return;
    }
    giveUp("The packages could not be installed; the lines above say why.");
  });
}

function packagesAreThere() {
  if (!existsSync(join(root, "node_modules", ".package-lock.json"))) return false;
  const installed = readJson("node_modules", ".package-lock.json").packages;
  const wanted = Object.entries(readJson("package-lock.json").packages).filter(
    ([path, { optional }]) => path !== "" && !optional,
  );
  return wanted.every(([path, { version }]) => installed[path]?.version === version);
}

function installPackages() {
  const options = ["--no-audit", "--no-fund", "--loglevel=error"];
  const env = { ...ownHeaders(), ...process.env };
  return spawnSync("npm", ["ci", ...options], { cwd: root, env, stdio: "inherit" }).status === 0;
}

/** Node usually brings its own headers: with them, compiling the database needs no download. */
function ownHeaders() {
  const folder = join(dirname(process.execPath), "..");
  return existsSync(join(folder, "include", "node", "node.h")) ? { npm_config_nodedir: folder } : {};
}

export function findProgram(...names) {
  for (const name of names) {
    for (const folder of (process.env.PATH ?? "").split(delimiter)) {
      const path = join(folder, name);
      try {
        accessSync(path, constants.X_OK);
        return path;
      } catch {}
    }
  }
  return null;
}

/** Installs missing Debian packages as root; otherwise ends with the line that installs them. */
export function ensureDebianPackages(packages, purpose) {
  // biome-ignore lint/suspicious/noTemplateCurlyInString: the placeholders are dpkg-query's own
  const known = spawnSync("dpkg-query", ["-W", "-f", "${Package} ${db:Status-Abbrev}\n", ...packages], {
    encoding: "utf8",
  });
  if (known.error) giveUp(`${purpose} needs these programs: ${packages.join(" ")}`);
  const there = new Set(
    known.stdout.split("\n").flatMap((line) => (line.includes(" ii") ? line.split(" ")[0] : [])),
  );
  const missing = packages.filter((name) => !there.has(name));
  if (missing.length === 0) return;
  if (process.getuid?.() !== 0) giveUp(`${purpose} needs: sudo apt-get install ${missing.join(" ")}`);
  console.log(`Installing ${missing.join(", ")}…`);
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  const apt = (...args) =>
    execFileSync("apt-get", ["-qq", ...args], { env, stdio: ["ignore", "ignore", "inherit"] });
  try {
    apt("update");
    apt("install", "-y", "--no-install-recommends", ...missing);
  } catch {
    giveUp(`${purpose} needs these packages, which could not be installed: ${missing.join(" ")}`);
  }
}

export function readJson(...path) {
  return JSON.parse(readFileSync(join(root, ...path), "utf8"));
}
