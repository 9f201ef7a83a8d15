import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { eventLogger } from "./logEvent";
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
  // Redacting shortens it so much that its end, where the reading stopped, is kept.
  log.info("app", `${"ann@mail.example ".repeat(117)}hunter-of-42 hunter22`);
  const [first, second, third] = current().split("\n");
  expect(first).toBe("2026-01-02T03:04:05.006Z WARN [mytag] first ⏎ second <removed>");
  expect(second).toContain("INFO [app] x x");
  expect(second).not.toContain("hunt");
  expect(third).toMatch(/<email> .*…\(cut\)$/);
  expect(third).not.toContain("hunt");
});

test("old files give way and the newest lines come back in order", () => {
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
  target.warn(new Error("odd"));
  restore();
  target.error("silent");
  expect(current()).toMatch(/ERROR \[updater\] \[updater\] failed 2 times\n.*WARN \[console\] Error: odd/);
  expect(current()).not.toContain("silent");
});

test("a state is told when it changes, and a failing log disturbs nobody", () => {
  const log = new RotatingLog(dir);
  const tell = eventLogger(log);
  const status = { syncing: false, error: null, pending: 1, lastSyncAt: null };
  tell("sync:status", { accountId: "12345678-abcd", status });
  tell("sync:status", { accountId: "12345678-abcd", status: { ...status, syncing: true } });
  tell("sync:status", { accountId: "12345678-abcd", status: { ...status, pending: 0 } });
  expect(current().match(/account 12345678 pending/g)).toHaveLength(2);
  const blocked = join(dir, "nuvelo-mail.log", "logs");
  expect(() => new RotatingLog(blocked).info("app", "x")).not.toThrow();
});
