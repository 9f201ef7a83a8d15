import { execFileSync } from "node:child_process";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { isInstalledUpdate, newerProgram, rollBackUpdate } from "./installedProgram.mjs";
import { SourceInstaller } from "./installer";
import { nodeOf } from "./ownNode.mjs";

/** Must match the ID in the start script. */
const ID = "nuvelo-mail";

let folder: string;
let installer: SourceInstaller;
const { signal } = new AbortController();

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "installer-"));
  vi.stubEnv("XDG_DATA_HOME", folder);
  installer = new SourceInstaller(ID);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

/** A fake program whose build and start only record that they ran. */
function aPackage(
  version: string,
  build = "mkdirSync('dist/core', { recursive: true })",
  ...tarOptions: string[]
): string {
  const source = join(folder, "source", "nuvelo-mail");
  rmSync(source, { recursive: true, force: true });
  mkdirSync(dirname(nodeOf(source)), { recursive: true });
  symlinkSync(process.execPath, nodeOf(source));
  mkdirSync(join(source, "scripts"), { recursive: true });
  writeFileSync(join(source, "package.json"), JSON.stringify({ version }));
  writeFileSync(
    join(source, "scripts", "build.mjs"),
    `import { appendFileSync, mkdirSync } from "node:fs"; ${build};`,
  );
  writeFileSync(
    join(source, "scripts", "start.mjs"),
    `import { writeFileSync } from "node:fs"; writeFileSync("${folder}/started", process.argv.slice(2).join());`,
  );
  const path = join(folder, `${version}.tar.gz`);
  execFileSync("tar", ["-czf", path, "-C", join(folder, "source"), ...tarOptions, "nuvelo-mail"]);
  return path;
}

it("builds an update beside the program, and starts it from then on", async () => {
  const here = mkdtempSync(join(folder, "here-"));
  writeFileSync(join(here, "package.json"), '{"version":"0.9.0"}');
  for (const version of ["0.10.0", "0.11.0"]) {
    await installer.prepare(aPackage(version), version, signal);
    expect(installer.install(version)).toBe(true);
  }
  const installed = join(folder, ID, "program");
  expect(newerProgram(ID, here)).toBe(installed);
  expect([installed, here].map((place) => isInstalledUpdate(ID, place))).toEqual([true, false]);
  writeFileSync(join(here, "package.json"), '{"version":"0.11.0"}');
  expect(newerProgram(ID, here)).toBeNull();
  installer.restartProgram(["--a", "b"]);
  await expect.poll(() => readFileSync(join(folder, "started"), "utf8")).toBe("--a,b");

  writeFileSync(join(here, "package.json"), '{"version":"0.9.0"}');
  writeFileSync(join(installed, "package.json"), "");
  expect(newerProgram(ID, here)).toBeNull();
  writeFileSync(join(installed, "package.json"), '{"version":"0.11.0"}');
  rmSync(nodeOf(installed));
  expect(newerProgram(ID, here)).toBeNull();
});

it("rolls back for good an update that never shows its window", async () => {
  const installed = join(folder, ID, "program");
  const install = async (version: string) => {
    await installer.prepare(aPackage(version), version, signal);
    installer.install(version);
  };
  await install("98.0.0");
  expect(rollBackUpdate(ID)).toBe(true);
  expect(newerProgram(ID, process.cwd())).toBeNull();

  await install("98.0.1");
  await installer.confirmStarted("98.0.1");
  expect(rollBackUpdate(ID)).toBe(false);
  await install("99.0.0");
  const breakProgram = () => writeFileSync(join(installed, "scripts", "start.mjs"), "process.exit(1)");
  breakProgram();
  const env = { ...process.env, DISPLAY: ":9999", NUVELOMAIL_BROWSER: "none" };
  const start = () => execFileSync(process.execPath, ["scripts/start.mjs", "--a"], { env });
  start();
  expect(readFileSync(join(folder, "started"), "utf8")).toBe("--a");
  expect(newerProgram(ID, process.cwd())).toBe(installed);
  await expect(installer.prepare(aPackage("99.0.0"), "99.0.0", signal)).rejects.toThrow(/did not start/);

  // If no version starts, the update isn't to blame.
  breakProgram();
  await install("99.0.1");
  breakProgram();
  expect(start).toThrow();
  await installer.prepare(aPackage("99.0.1"), "99.0.1", signal);
});

it("starts at login and from the menu through the checkout that handed over to the update", async () => {
  await installer.prepare(aPackage("99.0.0"), "99.0.0", signal);
  installer.install("99.0.0");
  const report = "console.log(process.env.NUVELOMAIL_CHECKOUT)";
  writeFileSync(join(folder, ID, "program", "scripts", "start.mjs"), report);
  const env = { ...process.env, DISPLAY: ":9999", NUVELOMAIL_BROWSER: "none" };
  const checkout = execFileSync(process.execPath, ["scripts/start.mjs"], { env, encoding: "utf8" });
  vi.stubEnv("NUVELOMAIL_CHECKOUT", checkout.trim());
  const command = [nodeOf(process.cwd()), join(process.cwd(), "scripts/start.mjs")];
  expect(installer.loginCommand()).toEqual(command);
  const entry = readFileSync(join(folder, "applications", `${ID}.desktop`), "utf8");
  expect(entry).toContain(`Exec="${command.join('" "')}"\n`);
});

it("writes nothing outside its folder, whatever the files in the package are called", async () => {
  const outside = join(folder, "outside");
  const rename = `--transform=s,.*/start.mjs,nuvelo-mail/${outside},`;
  await installer.prepare(aPackage("2.0.0", undefined, rename), "2.0.0", signal);
  expect(existsSync(outside)).toBe(false);
});

it("is built once for two programs that find it at the same time", async () => {
  const build = `appendFileSync("${folder}/builds", "."); await new Promise((done) => setTimeout(done, 500));`;
  const path = aPackage("2.0.0", `${build} mkdirSync("dist/core", { recursive: true })`);
  const other = new SourceInstaller(ID);
  await Promise.all([installer, other].map((one) => one.prepare(path, "2.0.0", signal)));
  expect(readFileSync(join(folder, "builds"), "utf8")).toBe(".");
});

it.each([
  ["isn't a package", () => join(folder, "source")],
  ["doesn't build", () => aPackage("2.0.0", "throw new Error('no')")],
  ["is another version", () => aPackage("1.0.0")],
])("installs nothing from a file that %s", async (_, make) => {
  mkdirSync(join(folder, "source"));
  await expect(installer.prepare(make(), "2.0.0", signal)).rejects.toThrow();
  expect(installer.install("2.0.0")).toBe(false);
  expect(readdirSync(join(folder, ID))).toEqual([]);
});
