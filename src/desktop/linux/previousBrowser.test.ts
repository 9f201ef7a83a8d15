import { spawn } from "node:child_process";
import { lstatSync, mkdtempSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { endPreviousBrowser } from "./previousBrowser";

test("a copied lock is removed, but that of a running browser stays until it has quit", async () => {
  const profile = mkdtempSync(join(tmpdir(), "profile-"));
  onTestFinished(() => rmSync(profile, { recursive: true }));
  const lock = join(profile, "SingletonLock");
  const isLocked = () => lstatSync(lock, { throwIfNoEntry: false }) !== undefined;

  // On this computer, the process with this number is another program.
  symlinkSync(`old-laptop-${process.pid}`, lock);
  await endPreviousBrowser(profile);
  expect(isLocked()).toBe(false);

  const browser = spawn(process.execPath, [
    "-e",
    "setInterval(() => {}, 1000)",
    "--",
    `--user-data-dir=${profile}`,
  ]);
  symlinkSync(`old-laptop-${browser.pid}`, lock);
  let wasLocked = false;
  setTimeout(() => {
    wasLocked = isLocked();
    browser.kill();
  }, 300);
  await endPreviousBrowser(profile);
  expect([wasLocked, isLocked()]).toEqual([true, false]);
});
