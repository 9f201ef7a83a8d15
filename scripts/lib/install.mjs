import { execFileSync, spawnSync } from "node:child_process";
import { existsSync, readFileSync, statSync } from "node:fs";
import { dirname, join } from "node:path";
import { findBrowser, findProgram } from "../../src/desktop/linux/findBrowser.mjs";
import { inTurn } from "../../src/desktop/linux/systemName.mjs";

export const root = join(import.meta.dirname, "..", "..");

/** Ends the command with one line for the person who typed it. */
export function giveUp(message) {
  console.error(message);
  process.exit(1);
}

/** Installs the packages of the lock file, unless those there are the ones it names. */
export async function ensurePackages() {
  await inTurn(join(root, "node_modules"), () => {
    if (packagesAreThere()) return;
    console.log("Installing packages (a few minutes the first time)…");
    // Without a ready-made build for this machine, the database is compiled here.
    const compilers = ["make", "g++", "python3"];
    let errors = installPackages();
    if (errors && compilers.some((name) => !findProgram([name]))) {
      ensureDebianPackages(compilers, "Compiling the database needs");
      errors = installPackages();
    }
    if (errors) giveUp(`${errors}\nThe packages could not be installed; the lines above say why.`);
  });
}

function packagesAreThere() {
  if (!existsSync(join(root, "node_modules", ".package-lock.json"))) return false;
  const changedAt = (...path) => statSync(join(root, ...path)).mtimeMs;
  // One that could not be had is tried again only with the next list.
  const isListNew = changedAt("package-lock.json") > changedAt("node_modules", ".package-lock.json");
  const installed = readJson("node_modules", ".package-lock.json").packages;
  const wanted = Object.entries(readJson("package-lock.json").packages).filter(
    ([path, entry]) => path !== "" && (!entry.optional || (isListNew && isForThisMachine(entry))),
  );
  return wanted.every(([path, { version }]) => installed[path]?.version === version);
}

/** Those for one of several C libraries come with the package that chooses among them. */
const isForThisMachine = ({ libc, os = [process.platform], cpu = [process.arch] }) =>
  !libc && os.includes(process.platform) && cpu.includes(process.arch);

/** What went wrong, or null. */
function installPackages() {
  // The build needs the packages that npm leaves out where NODE_ENV says "production".
  const options = ["--include=dev", "--no-audit", "--no-fund", "--loglevel=error"];
  // Older versions of npm run the scripts of all packages; this one's would build the AI engine for ten minutes.
  const env = { ...ownHeaders(), NODE_LLAMA_CPP_SKIP_DOWNLOAD: "true", ...process.env };
  const npm = spawnSync("npm", ["ci", ...options], { cwd: root, env, encoding: "utf8", maxBuffer: Infinity });
  return npm.status === 0 ? null : npm.stderr || `npm ended with ${npm.error ?? npm.signal ?? npm.status}`;
}

/** Node usually brings its own headers: with them, compiling the database needs no download. */
function ownHeaders() {
  const folder = join(dirname(process.execPath), "..");
  return existsSync(join(folder, "include", "node", "node.h")) ? { npm_config_nodedir: folder } : {};
}

/** Installs missing Debian packages as root; otherwise ends with the line that installs them. */
export function ensureDebianPackages(packages, whoNeeds) {
  // biome-ignore lint/suspicious/noTemplateCurlyInString: the placeholders are dpkg-query's own
  const known = spawnSync("dpkg-query", ["-W", "-f", "${Package} ${db:Status-Abbrev}\n", ...packages], {
    encoding: "utf8",
  });
  if (known.error) giveUp(`${whoNeeds} these programs: ${packages.join(" ")}`);
  const there = new Set(
    known.stdout.split("\n").flatMap((line) => (line.includes(" ii") ? line.split(" ")[0] : [])),
  );
  const missing = packages.filter((name) => !there.has(name));
  if (missing.length === 0) return;
  if (process.getuid?.() !== 0) giveUp(`${whoNeeds}: sudo apt-get install ${missing.join(" ")}`);
  console.log(`Installing ${missing.join(", ")}…`);
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  const apt = (...args) =>
    execFileSync("apt-get", ["-qq", ...args], { env, stdio: ["ignore", "ignore", "inherit"] });
  try {
    apt("update");
    apt("install", "-y", "--no-install-recommends", ...missing);
  } catch {
    giveUp(`${whoNeeds} these packages, which could not be installed: ${missing.join(" ")}`);
  }
}

const SYSTEM = "/etc/os-release";

/** Sees to a browser that draws the windows, unless a setting names one. */
export function ensureBrowser(whoNeeds) {
  if (process.env.NUVELOMAIL_BROWSER || findBrowser()) return;
  if (existsSync(SYSTEM) && /^ID=ubuntu$/m.test(readFileSync(SYSTEM, "utf8")))
    giveUp(
      `${whoNeeds} Google Chrome (google.com/chrome): Ubuntu's own Chromium, a snap, can't reach the program's folder.`,
    );
  ensureDebianPackages(["chromium", "fonts-noto-color-emoji"], whoNeeds);
}

const TEST_PROGRAMS = [
  ["test", "packages.json"],
  ["test", "servers", "packages.json"],
  ["src", "desktop", "test-packages.json"],
  ["src", "core", "secure", "test-packages.json"],
];

/** Sees to the servers, displays and tools that tests and measurements run against. */
export function ensureTestPrograms(whoNeeds) {
  ensureDebianPackages([...new Set(TEST_PROGRAMS.flatMap((path) => readJson(...path)))], whoNeeds);
  ensureBrowser(whoNeeds);
}

export function readJson(...path) {
  return JSON.parse(readFileSync(join(root, ...path), "utf8"));
}
