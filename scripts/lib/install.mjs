import { execFileSync, spawnSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { findBrowser } from "../../src/desktop/linux/findBrowser.mjs";

/** Not `import.meta.dirname`: the system's Node, which runs the installation, may be too old for it. */
export const root = join(fileURLToPath(import.meta.url), "..", "..", "..");

/** Prints a one-line message for the user and exits. */
export function exitWithError(message) {
  console.error(message);
  process.exit(1);
}

/**
 * Installs missing Debian packages when run as root; otherwise prints the install command and exits. `whoNeeds`
 * begins that message, such as "The demo needs".
 */
export function ensureDebianPackages(packages, whoNeeds) {
  // biome-ignore lint/suspicious/noTemplateCurlyInString: the placeholders are dpkg-query's own
  const query = spawnSync("dpkg-query", ["-W", "-f", "${Package} ${db:Status-Abbrev}\n", ...packages], {
    encoding: "utf8",
  });
  if (query.error) exitWithError(`${whoNeeds} these programs: ${packages.join(" ")}`);
  const installed = new Set(
    query.stdout.split("\n").flatMap((line) => (line.includes(" ii") ? line.split(" ")[0] : [])),
  );
  const missing = packages.filter((name) => !installed.has(name));
  if (missing.length === 0) return;
  if (process.getuid?.() !== 0) exitWithError(`${whoNeeds}: sudo apt-get install ${missing.join(" ")}`);
  console.log(`Installing ${missing.join(", ")}…`);
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  const apt = (...args) =>
    execFileSync("apt-get", ["-qq", ...args], { env, stdio: ["ignore", "ignore", "inherit"] });
  try {
    apt("update");
    apt("install", "-y", "--no-install-recommends", ...missing);
  } catch {
    exitWithError(`${whoNeeds} these packages, which could not be installed: ${missing.join(" ")}`);
  }
}

const OS_RELEASE = "/etc/os-release";

/** Makes sure that a browser for the windows is installed, unless a setting names one. */
export function ensureBrowser(whoNeeds) {
  if (process.env.NUVELOMAIL_BROWSER || findBrowser()) return;
  if (existsSync(OS_RELEASE) && /^ID=ubuntu$/m.test(readFileSync(OS_RELEASE, "utf8")))
    exitWithError(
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

/** Makes sure that the servers, displays and tools for tests and measurements are installed. */
export function ensureTestPrograms(whoNeeds) {
  ensureDebianPackages([...new Set(TEST_PROGRAMS.flatMap((path) => readJson(...path)))], whoNeeds);
  ensureBrowser(whoNeeds);
}

export function readJson(...path) {
  return JSON.parse(readFileSync(join(root, ...path), "utf8"));
}
