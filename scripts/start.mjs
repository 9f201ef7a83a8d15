import { spawn } from "node:child_process";
import { join } from "node:path";
import { ensureBrowser, ensurePackages, giveUp, root } from "./lib/install.mjs";

if (!process.env.DISPLAY)
  giveUp("Nuvelo Mail opens a window: start it from a desktop session (DISPLAY is not set).");
ensureBrowser("The window of Nuvelo Mail needs");
await ensurePackages();
const { buildWhenOld } = await import("./lib/build.mjs");
await buildWhenOld();

const core = spawn(
  process.execPath,
  ["--enable-source-maps", join(root, "dist", "core", "start.mjs"), ...process.argv.slice(2)],
  { stdio: "inherit" },
);
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => core.kill(signal));
core.on("exit", (code, signal) => process.exit(signal ? 1 : (code ?? 1)));
