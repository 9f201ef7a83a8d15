import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createEventLogger } from "./eventLogger";
import { RotatingLog } from "./rotatingLog";

let dir: string;
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), "nuvelo-log-"));
});
afterEach(() => rmSync(dir, { recursive: true }));

const now = () => new Date("2026-01-02T03:04:05.006Z");
const current = () => readFileSync(join(dir, "nuvelo-mail.log"), "utf8");

test("an entry is one redacted line", () => {
  const log = new RotatingLog(dir, { now, context: () => ({ secrets: ["hunter22"] }) });
  log.warn("my tag!", "first\r\n   second hunter22");
  log.info("", `${"x ".repeat(498)}hunter22 and more`);
  // Redacting shortens this entry so much that its truncated end is kept.
  log.info("app", `${"ann@mail.example ".repeat(117)}hunter-of-42 hunter22`);
  const [first, second, third] = current().split("\n");
  expect(first).toBe("2026-01-02T03:04:05.006Z WARN [mytag] first ⏎ second <removed>");
  expect(second).toContain("INFO [app] x x");
  expect(second).not.toContain("hunt");
  expect(third).toMatch(/<email> .*…\(cut\)$/);
  expect(third).not.toContain("hunt");
});

test("old files are dropped, and the newest lines are returned in order", () => {
  const log = new RotatingLog(dir, { maxBytes: 400 });
  for (let i = 0; i < 40; i++) log.info("app", `line ${i}`);
  expect(readdirSync(dir).sort()).toEqual(["nuvelo-mail.1.log", "nuvelo-mail.2.log", "nuvelo-mail.log"]);
  expect(log.tail(12).map((line) => line.split(" ").at(-1))).toEqual(
    Array.from({ length: 12 }, (_, i) => String(28 + i)),
  );
});

test("the console's warnings are mirrored under their tag until restored", () => {
  const log = new RotatingLog(dir);
  const target = { warn: () => {}, error: () => {} } as unknown as Console;
  const restore = log.captureConsole(target);
  target.error("[updater] failed %d times", 2);
  target.warn(new Error("Divorce is gone"));
  restore();
  target.error("silent");
  expect(current()).toMatch(
    /ERROR \[updater\] \[updater\] failed 2 times\n.*WARN \[console\] Error: … is gone/,
  );
  expect(current()).not.toContain("silent");
});

test("a state is logged when it changes, and a failing log throws nothing", () => {
  const log = new RotatingLog(dir);
  const tell = createEventLogger(log);
  const status = { syncing: false, error: null, pending: 1, lastSyncAt: null };
  tell("sync:status", { accountId: "12345678-abcd", status });
  tell("sync:status", { accountId: "12345678-abcd", status: { ...status, syncing: true } });
  tell("sync:status", { accountId: "12345678-abcd", status: { ...status, pending: 0 } });
  expect(current().match(/account 12345678 pending/g)).toHaveLength(2);
  const blocked = join(dir, "nuvelo-mail.log", "logs");
  expect(() => new RotatingLog(blocked).info("app", "x")).not.toThrow();
});

test("failures in events name no folder or file", () => {
  const tell = createEventLogger(new RotatingLog(dir));
  const detail = "The folder Divorce is gone from the server";
  tell("delete:failed", { accountId: "a", folderId: "f", count: 1, gaveUp: true, detail });
  tell("sync:status", {
    accountId: "a",
    status: { syncing: false, error: detail, pending: 0, lastSyncAt: null },
  });
  tell("send:failed", { draftId: "d", subject: "", error: "unreadable:Divorce", code: "unreadable" });
  expect(current().match(/The folder … is gone|left: unreadable\n/g)).toHaveLength(3);
  expect(current()).not.toContain("Divorce");
});

test("only the owner can read the files, including those of an earlier version", () => {
  writeFileSync(join(dir, "nuvelo-mail.log"), "old\n", { mode: 0o644 });
  new RotatingLog(dir, { maxBytes: 10 }).info("app", "new");
  expect(readdirSync(dir).map((name) => statSync(join(dir, name)).mode & 0o777)).toEqual([0o600, 0o600]);
});
