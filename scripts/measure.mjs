// npm run bench [-- NAME [--option=value …]], and the same for torture. Each result is one JSON line.
import { spawnSync } from "node:child_process";
import { readdirSync, rmSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { CORE_FLAGS } from "../src/desktop/linux/ownNode.mjs";
import { bundleScript, ensureBuilt } from "./lib/build.mjs";
import { ensureTestPrograms, exitWithError, root } from "./lib/install.mjs";
import { switchToOwnNode } from "./lib/runtime.mjs";

const [kind, ...rest] = process.argv.slice(2);
const names = readdirSync(join(root, kind))
  .filter((file) => file.endsWith(".ts"))
  .map((file) => basename(file, ".ts"));
const namesToRun = rest[0] && !rest[0].startsWith("--") ? [rest.shift()] : names;
if (!names.includes(namesToRun[0]))
  exitWithError(`There is no ${kind} of that name; there are: ${names.join(", ")}`);

ensureTestPrograms("Measuring needs");
await switchToOwnNode();
await ensureBuilt();

const results = [];
let failed = false;
for (const name of namesToRun) {
  const bundle = await bundleScript(join(root, kind, `${name}.ts`));
  const run = spawnSync(
    process.execPath,
    [...CORE_FLAGS, join(root, "scripts", "lib", "runMeasure.mjs"), kind, name, bundle, ...rest],
    { cwd: root, stdio: ["ignore", "pipe", "inherit"], encoding: "utf8", maxBuffer: 64 * 1024 * 1024 },
  );
  rmSync(dirname(bundle), { recursive: true, force: true });
  process.stdout.write(run.stdout);
  const last = run.stdout.trim().split("\n").at(-1);
  if (last?.startsWith("{")) results.push(JSON.parse(last));
  if (run.status !== 0) {
    console.error(`${kind} ${name} ended with ${run.signal ?? `exit code ${run.status}`}.`);
    failed = true;
  }
}
if (kind === "bench" && results.length > 1) printTable(results);
process.exit(failed ? 1 : 0);

/** `beside` holds figures that put a bench's own in context, such as those of another program. */
function printTable(rows) {
  console.log("\n| bench | figure | value | beside |\n| --- | --- | --- | --- |");
  for (const { bench, figures, beside = {} } of rows) {
    const others = Object.entries(beside).map(([name, value]) => `${name} ${value}`);
    for (const [i, [name, value]] of Object.entries(figures).entries()) {
      console.log(`| ${i ? "" : bench} | ${name} | ${value} | ${i ? "" : others.join(", ")} |`);
    }
  }
}
