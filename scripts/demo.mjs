// Runs the real program with a throwaway mailbox on the test servers.
import { rmSync } from "node:fs";
import { dirname, join } from "node:path";
import { bundleScript, ensureBuilt } from "./lib/build.mjs";
import { ensureBrowser, ensureDebianPackages, exitWithError, readJson, root } from "./lib/install.mjs";
import { runNode, switchToOwnNode } from "./lib/runtime.mjs";

if (!process.env.DISPLAY)
  exitWithError("The demo opens a window: start it from a desktop session (DISPLAY is not set).");
ensureDebianPackages(readJson("test", "servers", "packages.json"), "The demo needs");
ensureBrowser("The demo needs");
await switchToOwnNode();
await ensureBuilt();
const bundle = await bundleScript(join(root, "test", "demo.ts"));
process.chdir(root);
const { code } = await runNode(root, [bundle, ...process.argv.slice(2)]);
rmSync(dirname(bundle), { recursive: true, force: true });
process.exit(code);
