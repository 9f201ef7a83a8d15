import { execFileSync } from "node:child_process";
import { join } from "node:path";

/** Builds the current sources for tests of the running program. The build must not run in test mode. */
export function setup() {
  const env = { ...process.env, NODE_ENV: undefined, VITEST: undefined };
  execFileSync(process.execPath, [join(import.meta.dirname, "..", "scripts", "build.mjs")], {
    env,
    stdio: "inherit",
  });
}
