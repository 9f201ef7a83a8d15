import { spawn } from "node:child_process";
import { rmSync } from "node:fs";
import { join } from "node:path";
import { failedUpdate, newerProgram, takeBackUpdate } from "../src/desktop/linux/installedProgram.mjs";
import { ensureBrowser, ensurePackages, giveUp, root } from "./lib/install.mjs";

if (!process.env.DISPLAY)
  giveUp("Nuvelo Mail opens a window: start it from a desktop session (DISPLAY is not set).");
ensureBrowser("The window of Nuvelo Mail needs");

const ID = "nuvelo-mail";
let isEnding = false;
let hasTakenBack = false;
let core = await start();
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) {
  process.on(signal, () => {
    isEnding = true;
    core.kill(signal);
  });
}

async function start() {
  const update = newerProgram(ID, root);
  const started = update
    ? run(join(update, "scripts", "start.mjs"))
    : run("--enable-source-maps", await builtProgram());
  started.on("exit", async (code, signal) => {
    const failed = !isEnding && (signal !== null || code !== 0);
    if (update && failed && takeBackUpdate(ID)) {
      console.error("The update does not start; the version before it is back.");
      hasTakenBack = true;
      core = await start();
      return;
    }
    // The version before doesn't start either: the update isn't to blame, and may be tried again.
    if (failed && hasTakenBack) rmSync(failedUpdate(ID), { force: true });
    process.exit(signal ? 1 : (code ?? 1));
  });
  return started;
}

async function builtProgram() {
  await ensurePackages();
  const { buildWhenOld } = await import("./lib/build.mjs");
  await buildWhenOld();
  return join(root, "dist", "core", "start.mjs");
}

function run(...command) {
  return spawn(process.execPath, [...command, ...process.argv.slice(2)], { stdio: "inherit" });
}
