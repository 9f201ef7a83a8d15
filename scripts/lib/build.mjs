import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { root } from "./install.mjs";

const DIST = join(root, "dist");
const STAMP = ".built";
const SOURCES = ["src", "public", "package-lock.json", "vite.config.ts", "vite.core.config.ts"];

function newestChange(path) {
  const found = statSync(path);
  if (!found.isDirectory()) return found.mtimeMs;
  return Math.max(found.mtimeMs, ...readdirSync(path).map((name) => newestChange(join(path, name))));
}

/** Builds page and core when a source is newer than the last build; two commands at once build it once. */
export async function buildWhenOld() {
  const release = await takeTurn(join(root, ".cache", "building"));
  try {
    await buildNow();
  } finally {
    release();
  }
}

async function takeTurn(lock) {
  mkdirSync(dirname(lock), { recursive: true });
  for (;;) {
    try {
      writeFileSync(lock, String(process.pid), { flag: "wx" });
      return () => rmSync(lock, { force: true });
    } catch {
      if (!isRunning(lock)) rmSync(lock, { force: true });
      else await sleep(100);
    }
  }
}

function isRunning(lock) {
  try {
    return process.kill(Number(readFileSync(lock, "utf8")), 0);
  } catch (error) {
    return error.code === "EPERM";
  }
}

async function buildNow() {
  const newest = Math.max(
    ...SOURCES.map((name) => join(root, name))
      .filter(existsSync)
      .map(newestChange),
  );
  const stamp = join(DIST, STAMP);
  if (existsSync(stamp) && Number(readFileSync(stamp, "utf8")) >= newest) return;
  const { build } = await import("vite");
  const fresh = join(root, ".cache", "dist");
  const half = (name, configFile) =>
    build({
      configFile: join(root, configFile),
      logLevel: "warn",
      build: { outDir: join(fresh, name), emptyOutDir: true },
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
      target: "node20",
      sourcemap: "inline",
      rollupOptions: { output: { entryFileNames: "[name].mjs" } },
    },
  });
  return join(outDir, `${name}.mjs`);
}
