import { mkdtempSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { buildThread } from "../../../test/fixtures/builtThread";
import { Store } from "./store";

const MB = 1024 * 1024;
const key = "5a".repeat(32);
let thread: Awaited<ReturnType<typeof buildThread>>;
let folder: string;

beforeAll(async () => {
  thread = await buildThread(join(import.meta.dirname, "checkpointThread.ts"));
  folder = mkdtempSync(join(tmpdir(), "checkpoints-"));
});
afterAll(() => {
  thread.remove();
  rmSync(folder, { recursive: true, force: true });
});

function open(name: string, checkpointThread?: string) {
  const path = join(folder, name);
  const store = new Store(path, { key, ...(checkpointThread && { checkpointThread }) });
  store.db.exec("CREATE TABLE IF NOT EXISTS pieces (bytes BLOB)");
  const write = () => store.transaction(() => store.stmt("INSERT INTO pieces VALUES (zeroblob(?))").run(MB));
  const count = () => store.stmt("SELECT count(*) AS n FROM pieces").get()?.n;
  return { store, write, count, logMb: () => statSync(`${path}-wal`).size / MB };
}

it("keeps the log small during heavy writing", async () => {
  const warn = vi.spyOn(console, "warn");
  const { store, write, logMb } = open("much", thread.script);
  for (let n = 0; n < 60; n++) {
    await store.waitForWriteTurn();
    write();
  }
  expect(logMb()).toBeLessThan(30);
  expect(warn).not.toHaveBeenCalled();
  store.close();
});

it("loses nothing, whenever the store is closed", async () => {
  for (let round = 1; round <= 4; round++) {
    const { store, write } = open("closed", thread.script);
    for (let n = 0; n < 30; n++) write();
    const turn = store.waitForWriteTurn();
    await new Promise((resolve) => setTimeout(resolve, round * 10));
    store.close();
    await turn;
    const again = open("closed");
    expect(again.count()).toBe(round * 30);
    expect(again.store.db.pragma("integrity_check", { simple: true })).toBe("ok");
    again.store.close();
  }
});

it("keeps writing when the thread can't start", async () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const { store, write, count } = open("alone", join(folder, "missing.mjs"));
  for (let n = 0; n < 30; n++) write();
  await store.waitForWriteTurn();
  expect(count()).toBe(30);
  expect(warn).toHaveBeenCalled();
  store.close();
});
