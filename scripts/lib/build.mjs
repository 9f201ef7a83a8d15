import { existsSync, readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { withLock } from "../../src/desktop/linux/lock.mjs";
import { root } from "./install.mjs";
import { invalidatePackages } from "./packages.mjs";

const DIST = join(root, "dist");
const STAMP = ".built";
const SOURCES = ["src", "packages", "public", "package-lock.json", "vite.config.ts", "vite.core.config.ts"];

function lastChangeMs(path) {
  const stats = statSync(path);
  if (!stats.isDirectory()) return stats.mtimeMs;
  return Math.max(stats.mtimeMs, ...readdirSync(path).map((name) => lastChangeMs(join(path, name))));
}

const lastSourceChangeMs = () =>
  Math.max(
    ...SOURCES.map((name) => join(root, name))
      .filter(existsSync)
      .map(lastChangeMs),
  );

/** Whether no source is newer than the last build. */
export function isBuilt() {
  const stamp = join(DIST, STAMP);
  return existsSync(stamp) && Number(readFileSync(stamp, "utf8")) >= lastSourceChangeMs();
}

/** Builds the page and the core unless they are up to date. Concurrent commands share one build. */
export async function ensureBuilt() {
  try {
    await withLock(root, () => isBuilt() || buildNow());
  } catch (error) {
    invalidatePackages();
    throw error;
  }
}

async function buildNow() {
  const sourceChangeMs = lastSourceChangeMs();
  const { build } = await import("vite");
  const newDist = join(root, ".cache", "dist");
  // The build folder is one level deeper than `dist`, and stack traces find the sources by these paths.
  const output = { sourcemapPathTransform: (source) => source.replace("../", "") };
  const buildPart = (name, configFile) =>
    build({
      configFile: join(root, configFile),
      logLevel: "warn",
      build: { outDir: join(newDist, name), emptyOutDir: true, rollupOptions: { output } },
    });
  await Promise.all([buildPart("page", "vite.config.ts"), buildPart("core", "vite.core.config.ts")]);
  // Files that changed during this build are picked up by the next one.
  writeFileSync(join(newDist, STAMP), String(sourceChangeMs));
  replaceFolder(DIST, newDist);
}

/** Swaps the folder by renaming, since the program may be started from it at any moment. */
function replaceFolder(folder, newDist) {
  const old = `${newDist}.old`;
  rmSync(old, { recursive: true, force: true });
  if (existsSync(folder)) renameSync(folder, old);
  renameSync(newDist, folder);
  rmSync(old, { recursive: true, force: true });
}

/** Bundles one TypeScript file for Node and returns the path of the bundle. */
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
