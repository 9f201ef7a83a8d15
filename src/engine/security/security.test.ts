import { existsSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { TestEngine } from "../../../test/fixtures/engine";

it("doesn't export a secret key if the app locks while the save dialog is open", async () => {
  const program = new TestEngine();
  const { engine, store, lock, desktop, folder } = program;
  store.setSettings({ appLock: { ...store.getSettings().appLock, enabled: true } });
  await lock.setPin("4711");
  const { fingerprint } = await engine.security.pgpGenerate({
    identityEmail: "me@example.org",
    name: "Me",
    passphrase: null,
  });
  const path = join(folder, "key.asc");
  desktop.dialogs.chooseSavePath = async () => {
    lock.lock();
    return path;
  };
  await expect(engine.security.pgpExport({ fingerprint, includePrivate: true })).rejects.toThrow("locked");
  expect(existsSync(path)).toBe(false);
  await program.close();
});
