import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { LockSettings } from "../../common/records/settings";
import { FileSecretStore } from "../secrets/secretStore";
import { AppLock } from "./appLock";

const encryptor = {
  available: () => true,
  encrypt: (text: string) => Buffer.from(text),
  decrypt: (bytes: Uint8Array) => Buffer.from(bytes).toString(),
};
let folder: string;
let settings: LockSettings;
let hello: { available: () => Promise<boolean>; verify: () => Promise<boolean> };
let events: boolean[];
let lock: AppLock;

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ["Date", "setInterval", "clearInterval"] });
  folder = mkdtempSync(join(tmpdir(), "lock-"));
  settings = { enabled: true, onStartup: true, onMinimize: true, idleMinutes: 10, clearClipboard: true };
  hello = { available: async () => true, verify: async () => true };
  events = [];
  lock = new AppLock(
    new FileSecretStore(folder, encryptor),
    () => settings,
    (locked) => events.push(locked),
    hello,
  );
  await lock.setPin("1234");
});

afterEach(() => {
  lock.stop();
  vi.useRealTimers();
  rmSync(folder, { recursive: true, force: true });
});

it("allows five wrong PINs, sent at once or not, and then enforces a pause", async () => {
  lock.lock();
  const guesses = ["0000", "0001", "0002", "0003", "0004", "1234"].map((pin) => lock.unlockPin(pin));
  expect(await Promise.all(guesses)).toEqual(Array(6).fill(false));
  expect(await lock.state()).toEqual({ locked: true, pinSet: true, helloAvailable: true, retryAfter: 30 });
  vi.advanceTimersByTime(30_000);
  // The same digits in full width.
  expect(await lock.unlockPin("１２３４")).toBe(true);
  expect(events).toEqual([true, false]);
});

it("unlocks with Windows Hello, even during the pause", async () => {
  lock.lock();
  for (let guess = 0; guess < 5; guess++) await lock.unlockPin("0000");
  expect(await lock.unlockHello()).toBe(true);
  expect(await lock.state()).toMatchObject({ locked: false, retryAfter: 0 });
});

it("locks at start-up and when the window goes away or the user leaves, and clears the clipboard", async () => {
  const listeners = new Map<string, () => void>();
  const on = (signal: string, listener: () => void) => listeners.set(signal, listener);
  let idle = 0;
  const clear = vi.fn();
  const reopen = async () => expect(await lock.unlockHello()).toBe(true);
  lock.start({ on }, { on, idleSeconds: () => idle, clipboard: { clear } });
  expect(lock.isLocked()).toBe(true);
  for (const signal of ["minimize", "hide", "lock", "suspend"]) {
    await reopen();
    listeners.get(signal)!();
    expect([signal, lock.isLocked()]).toEqual([signal, true]);
  }
  await reopen();
  idle = 599;
  vi.advanceTimersByTime(15_000);
  expect(lock.isLocked()).toBe(false);
  idle = 600;
  vi.advanceTimersByTime(15_000);
  expect(lock.isLocked()).toBe(true);
  expect(clear).toHaveBeenCalledTimes(6);
});

it.each([
  ["123", "pin-too-short"],
  ["1".repeat(65), "pin-too-long"],
  ["12 34", "pin-whitespace"],
  ["5678", "pin-current-wrong"],
])("refuses the new PIN %s", async (pin, code) => {
  await expect(lock.setPin(pin)).rejects.toThrow(code);
});

it("never locks without a PIN", async () => {
  expect(await lock.clearPin("0000")).toBe(false);
  expect(await lock.clearPin("1234")).toBe(true);
  lock.lock();
  expect(lock.isLocked()).toBe(false);
});
