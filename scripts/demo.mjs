// The real program on a throw-away mailbox of the test servers.
import { spawn } from "node:child_process";
import { rmSync } from "node:fs";
import { dirname, join } from "node:path";
import {
  ensureBrowser,
  ensureDebianPackages,
  ensurePackages,
  giveUp,
  readJson,
  root,
} from "./lib/install.mjs";

if (!process.env.DISPLAY)
  giveUp("The demo opens a window: start it from a desktop session (DISPLAY is not set).");
ensureDebianPackages(readJson("test", "servers", "packages.json"), "The demo needs");
ensureBrowser("The demo needs");
await ensurePackages();
const { buildWhenOld, bundleScript } = await import("./lib/build.mjs");
await buildWhenOld();
const bundle = await bundleScript(join(root, "test", "demo.ts"));
const demo = spawn(process.execPath, [bundle, ...process.argv.slice(2)], { cwd: root, stdio: "inherit" });
for (const signal of ["SIGINT", "SIGTERM"]) process.on(signal, () => demo.kill(signal));
demo.on("exit", (code) => {
  rmSync(dirname(bundle), { recursive: true, force: true });
  process.exit(code ?? 1);
});
