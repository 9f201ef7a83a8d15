import { chmodSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { findBrowser } from "./findBrowser.mjs";

it("finds a browser that can access the program's folders, and skips snaps", () => {
  const root = mkdtempSync(join(tmpdir(), "browsers-"));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const program = (path: string, text: string) => {
    mkdirSync(join(root, path, ".."), { recursive: true });
    writeFileSync(join(root, path), text);
    chmodSync(join(root, path), 0o755);
  };
  const path = ["empty", "snap/bin", "usr/bin"].map((folder) => join(root, folder)).join(":");
  program("usr/bin/snap", "the snap program");
  mkdirSync(join(root, "snap/bin"), { recursive: true });
  symlinkSync(join(root, "usr/bin/snap"), join(root, "snap/bin/chromium"));
  program("usr/bin/chromium-browser", '#!/bin/sh\nexec /snap/bin/chromium "$@"\n');
  expect(findBrowser(path)).toBeNull();

  program("usr/bin/google-chrome", "#!/bin/sh\nexec /opt/chrome/chrome\n");
  expect(findBrowser(path)).toBe(join(root, "usr/bin/google-chrome"));
});
