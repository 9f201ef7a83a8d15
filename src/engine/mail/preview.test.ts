import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { Attachment } from "../../common/records/messages";
import type { Desktop } from "../../desktop/desktop";
import type { EngineDeps } from "../context";
import { Preview } from "./preview";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "preview-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

test.each([
  ["plan.pdf", "application/pdf", "%PDF-1.7", "window"],
  ["plan.pdf", "application/pdf", "<script>alert(1)</script>", "external"],
  ["plan.html", "application/pdf", "<script>alert(1)</script>", "unavailable"],
  ["plan.html", "text/html", "<p>Plan</p>", "external"],
  ["notes.txt", "text/plain", "Hello", "external"],
  ["setup.exe", "text/plain", "MZ", "unavailable"],
  ["invoice", "application/x-msdownload", "MZ", "unavailable"],
  ["invoice.exe.", "application/octet-stream", "", "unavailable"],
  ["invoice.2026-12", "application/octet-stream", "MZ\x90\0\x03", "unavailable"],
  ["invoice.desktop", "text/plain", "", "unavailable"],
  ["Invoice.remmina", "text/plain", "[remmina]\nprecommand=id", "unavailable"],
  ["invoice", "text/plain", "#\n[Desktop Entry]\nExec=sh", "unavailable"],
])("a received %s of type %s that begins with %j: %s", async (filename, mimeType, text, expected) => {
  const path = join(folder, filename);
  writeFileSync(path, text);
  const opened: string[] = [];
  const desktop = {
    openPdfViewer: () => ({ onClosed: () => {} }),
    openPath: async (file: string) => {
      opened.push(file);
      return "";
    },
  };
  const attachment = { id: "1", filename, mimeType } as Attachment;
  const files = { plainPath: async () => ({ attachment, path }) };
  const preview = new Preview({ desktop: desktop as unknown as Desktop, window: () => null }, files);
  expect(await preview.preview("1")).toBe(expected);
  expect(opened).toEqual(expected === "external" ? [path] : []);
  // The Open button makes the same checks, but doesn't use the viewer.
  expect(await preview.open("1")).toBe(expected === "window" ? "external" : expected);
});

test("a PDF that comes back after the lock leaves the keyboard to the main window", async () => {
  const path = join(folder, "plan.pdf");
  writeFileSync(path, "%PDF-1.7");
  const calls: string[] = [];
  const viewer = { hide: () => calls.push("hide"), focus: () => calls.push("viewer"), onClosed: () => {} };
  const deps = {
    desktop: { openPdfViewer: () => viewer },
    window: () => ({ show: () => calls.push("main") }),
  };
  const attachment = { id: "1", filename: "plan.pdf" } as Attachment;
  const preview = new Preview(deps as unknown as EngineDeps, {
    plainPath: async () => ({ attachment, path }),
  });
  await preview.preview("1");
  for (const locked of [true, false]) preview.onLockChanged(locked);
  expect(calls).toEqual(["hide", "viewer", "main"]);
});
