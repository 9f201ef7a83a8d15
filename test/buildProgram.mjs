import { execFileSync } from "node:child_process";
import { join } from "node:path";

/** Tests of the running program see today's sources. The build is not to take itself for a test. */
export function setup() {
  const env = { ...process.env, NODE_ENV: undefined, VITEST: undefined };
  execFileSync(process.execPath, [join(import.meta.dirname, "..", "scripts", "build.mjs")], {
    env,
    stdio: "inherit",
  });
}
