// Runs every check that a change must pass: types, style, unit tests, and the tests against real mail servers and
// the real window.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { ensureTestPrograms, root } from "./lib/install.mjs";
import { switchToOwnNode } from "./lib/runtime.mjs";

ensureTestPrograms("The tests need");
await switchToOwnNode();

/** Several times what the slowest suite takes. One that hangs is ended, so that its output can be read. */
const TIMEOUT_MS = 25 * 60_000;

function run(name, command, args) {
  const started = Date.now();
  return new Promise((resolve) => {
    const child = spawn(command, args, {
      cwd: root,
      env: { ...process.env, FORCE_COLOR: "0" },
      timeout: TIMEOUT_MS,
    });
    const output = [];
    child.stdout.on("data", (data) => output.push(data));
    child.stderr.on("data", (data) => output.push(data));
    // Not "close": a program that outlives its test would keep the outputs open for ever.
    child.on("exit", async (code) => {
      await Promise.race([once(child, "close"), sleep(5000)]);
      const seconds = Math.round((Date.now() - started) / 1000);
      const hasPassed = code === 0;
      console.log(`=== ${name}: ${hasPassed ? "passed" : "FAILED"} in ${seconds} s`);
      // Only failures are shown in full, so that a later suite's output doesn't bury them.
      if (!hasPassed) console.log(`${Buffer.concat(output)}`);
      resolve(hasPassed);
    });
  });
}

const tool = (name) => join(root, "node_modules", ".bin", name);
const suite = (project, ...options) =>
  run(`${project} tests`, tool("vitest"), ["run", "--project", project, ...options]);
const torture = (name, rounds) =>
  run(`torture of ${name}`, process.execPath, ["scripts/measure.mjs", "torture", name, `--rounds=${rounds}`]);

// The later suites open windows and are sensitive to timing, so fewer of them run at once.
const results = [
  ...(await Promise.all([
    run("types", tool("tsc"), ["-b"]),
    run("style", tool("biome"), ["check", "--error-on-warnings"]),
    suite("unit"),
  ])),
  await suite("page", "--maxWorkers=4"),
  ...(await Promise.all([suite("servers"), suite("desktop")])),
  ...(await Promise.all([torture("store", 20), torture("sync", 40)])),
  await suite("window"),
];
process.exit(results.every(Boolean) ? 0 : 1);
