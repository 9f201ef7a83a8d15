import { spawn } from "node:child_process";
import { realpathSync } from "node:fs";
import { delimiter, dirname } from "node:path";
import { nodeOf } from "../../src/desktop/linux/ownNode.mjs";
import { root } from "./install.mjs";
import { ensurePackages } from "./packages.mjs";

const SIGNALS = ["SIGINT", "SIGTERM", "SIGHUP"];

/** Runs the Node of the program in `folder` and passes signals on to it. */
export function runNode(folder, args) {
  const child = spawn(nodeOf(folder), args, { stdio: "inherit" });
  let wasStopped = false;
  const stop = (signal) => {
    wasStopped = true;
    child.kill(signal);
  };
  for (const signal of SIGNALS) process.on(signal, stop);
  child.on("error", (error) => console.error(error.message));
  return new Promise((resolve) =>
    child.on("close", (code) => {
      for (const signal of SIGNALS) process.off(signal, stop);
      resolve({ code: code === null || code < 0 ? 1 : code, wasStopped });
    }),
  );
}

/** Installs the packages. Returns only on the project's own Node: on any other, it runs the script again there. */
export async function switchToOwnNode() {
  // The installation may have replaced the Node that is running.
  const hasInstalled = await ensurePackages();
  // For tools that look for `node` by name.
  process.env.PATH = [dirname(nodeOf(root)), process.env.PATH].join(delimiter);
  if (!hasInstalled && process.execPath === realpathSync(nodeOf(root))) return;
  const { code } = await runNode(root, process.argv.slice(1));
  process.exit(code);
}
