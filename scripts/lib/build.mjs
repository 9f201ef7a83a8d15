import { existsSync, readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { withLock } from "../../src/desktop/linux/systemName.mjs";
import { root } from "./install.mjs";
import { distrustPackages } from "./packages.mjs";

const DIST = join(root, "dist");
const STAMP = ".built";
const SOURCES = ["src", "packages", "public", "package-lock.json", "vite.config.ts", "vite.core.config.ts"];

function newestChange(path) {
  const found = statSync(path);
  if (!found.isDirectory()) return found.mtimeMs;
  return Math.max(found.mtimeMs, ...readdirSync(path).map((name) => newestChange(join(path, name))));
}

const newestSource = () =>
  Math.max(
    ...SOURCES.map((name) => join(root, name))
      .filter(existsSync)
      .map(newestChange),
  );

/** Whether no source is newer than the last build. */
export function isBuilt() {
  const stamp = join(DIST, STAMP);
  return existsSync(stamp) && Number(readFileSync(stamp, "utf8")) >= newestSource();
}

/** Builds the page and the core unless they are up to date; two commands at once build them once. */
export async function buildWhenOld() {
  try {
    await withLock(DIST, () => isBuilt() || buildNow());
  } catch (error) {
    distrustPackages();
    throw error;
  }
}

async function buildNow() {
  const newest = newestSource();
  const { build } = await import("vite");
  const fresh = join(root, ".cache", "dist");
  // Built one folder deeper than it will lie; error messages read the sources by these paths.
  const output = { sourcemapPathTransform: (source) => source.replace("../", "") };
  const half = (name, configFile) =>
    build({
      configFile: join(root, configFile),
      logLevel: "warn",
      build: { outDir: join(fresh, name), emptyOutDir: true, rollupOptions: { output } },
    });
  await Promise.all([half("page", "vite.config.ts"), half("core", "vite.core.config.ts")]);
  // What changed while this was building is built the next time.
  writeFileSync(join(fresh, STAMP), String(newest));
  replaceFolder(DIST, fresh);
}

/** In one step, since the program may be started from it at any moment. */
function replaceFolder(folder, fresh) {
  const old = `${fresh}.old`;
  rmSync(old, { recursive: true, force: true });
  if (existsSync(folder)) renameSync(folder, old);
  renameSync(fresh, folder);
  rmSync(old, { recursive: true, force: true });
}

/** Bundles one TypeScript file that runs under Node, and gives the path of the result. */
export async function bundleScript(file) {
  const { build } = await import("vite");
  const name = basename(file, ".ts");
  const outDir = join(root, ".cache", "run", `${name}-${process.pid}`);
  await build({
    configFile: false,
    root,
    logLevel: "warn",
    publicDir: false,
    build: {
      ssr: file,
      outDir,
      target: "node24",
      sourcemap: "inline",
      rollupOptions: { output: { entryFileNames: "[name].mjs" } },
    },
  });
  return join(outDir, `${name}.mjs`);
}
