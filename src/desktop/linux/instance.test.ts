import { spawnSync } from "node:child_process";
import { lstatSync, mkdirSync, mkdtempSync, rmSync, statSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { claimInstance } from "./instance";

let base: string;
beforeEach(() => {
  base = mkdtempSync(join(tmpdir(), "instance-"));
});
afterEach(() => rmSync(base, { recursive: true, force: true }));

test("of several starts at once only the first one runs, even after a crash", async () => {
  // Longer than the address of a socket may be.
  const folder = join(base, "f".repeat(200));
  mkdirSync(folder, { mode: 0o755 });
  const crash = "net.createServer().listen('SingletonSocket', () => process.kill(process.pid, 'SIGKILL'))";
  spawnSync(process.execPath, ["-e", crash], { cwd: folder });
  expect(lstatSync(join(folder, "SingletonSocket")).isSocket()).toBe(true);
  const link = join(base, "link");
  symlinkSync(folder, link);

  let notified = 0;
  const starts = [folder, link, folder, link].map((path) => claimInstance(path, () => notified++ >= 0));
  expect((await Promise.all(starts)).sort()).toEqual([false, false, false, true]);
  expect(notified).toBeGreaterThanOrEqual(3);
  expect(statSync(folder).mode & 0o777).toBe(0o700);
});
