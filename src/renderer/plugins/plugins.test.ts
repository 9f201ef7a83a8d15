import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { CatalogueEntry } from "../../common/records/plugins";
import { describePluginError } from "./describePluginError";
import { sliceBase64 } from "./frames/composeOperations";
import { estimateSize, MESSAGE_SIZE_MAX } from "./frames/messageSize";
import { canOpenLetter, forgetClicks, hasRecentClick, noteClick, noteLetterClosed } from "./frames/uiLimits";
import { findEntries } from "./settings/catalogue";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const coded = (code: string, detail?: string) => Object.assign(new Error(code), { code, detail });

test("a failure is described in words", () => {
  const texts = [
    coded("untrusted-package", "unknown-signer: 12"),
    coded("untrusted-package", "digest-mismatch"),
    coded("revoked", ""),
    coded("invalid-package", "plugin.json\nname: too long"),
    new Error("Error invoking remote method 'plugins:install': Error: disk full"),
  ].map(describePluginError);
  expect(texts).toEqual([
    "This plugin is signed by someone Nuvelo Mail doesn't trust, so it can't be installed.",
    "This plugin was changed after it was signed, so it was not installed.",
    "Kestro Vandu has withdrawn this plugin: ",
    "This is not a valid plugin package: plugin.json\nname: too long",
    "Plugin error: disk full",
  ]);
});

test("a click counts for one plug-in and five seconds, or until the user goes on elsewhere", () => {
  const id = "com.example.sums";
  expect(hasRecentClick(id)).toBe(false);
  noteClick(id);
  expect([hasRecentClick(id), hasRecentClick("com.example.other")]).toEqual([true, false]);
  vi.advanceTimersByTime(4999);
  expect(hasRecentClick(id)).toBe(true);
  vi.advanceTimersByTime(1);
  expect(hasRecentClick(id)).toBe(false);
  noteClick(id);
  forgetClicks();
  expect(hasRecentClick(id)).toBe(false);
  vi.advanceTimersByTime(1000);
  noteClick(id, performance.now() - 2000);
  expect(hasRecentClick(id)).toBe(false);
  noteClick(id, performance.now() - 500);
  expect(hasRecentClick(id)).toBe(true);
});

test("after the user closes a plug-in's letter, the next one opens after a click or a pause", () => {
  const id = "com.example.sums";
  forgetClicks();
  noteLetterClosed(id);
  expect([canOpenLetter(id), canOpenLetter("com.example.other")]).toEqual([false, true]);
  noteClick(id);
  expect(canOpenLetter(id)).toBe(true);
  forgetClicks();
  expect(canOpenLetter(id)).toBe(false);
  vi.advanceTimersByTime(30_000);
  expect(canOpenLetter(id)).toBe(true);
});

test("a part of an attachment is cut out without decoding the rest", () => {
  const base64 = btoa("0123456789");
  const part = (offset: number, length: number) => atob(sliceBase64(base64, { offset, length }));
  expect([part(4, 2), part(0, 3), part(8, 20), part(50, 4)]).toEqual(["45", "012", "89", ""]);
});

test("a long field name counts once for each long text below it", () => {
  const texts = Array(40).fill("x".repeat(270_000));
  expect(estimateSize({ short: texts })).toBeLessThan(MESSAGE_SIZE_MAX);
  expect(estimateSize({ ["k".repeat(5_000_000)]: texts })).toBeGreaterThan(MESSAGE_SIZE_MAX);
});

test("the catalogue is searched in every text and listed by name", () => {
  const entry = (name: string, more: Partial<CatalogueEntry> = {}) => ({ name, ...more }) as CatalogueEntry;
  const entries = [
    entry("beta", { keywords: ["Invoices"] }),
    entry("Alpha", { category: "ai" }),
    entry("gamma"),
  ];
  const names = (search: string, category: "all" | "ai" = "all") =>
    findEntries(entries, search, category).map(({ name }) => name);
  expect(names("")).toEqual(["Alpha", "beta", "gamma"]);
  expect([names(" INV"), names("", "ai"), names("x")]).toEqual([["beta"], ["Alpha"], []]);
});
