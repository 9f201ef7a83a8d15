import { existsSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { TestEngine } from "../../../test/fixtures/engine";
import { anAccount } from "../../../test/fixtures/records";
import { type WebAnswer, WebService } from "../../../test/fixtures/webService";
import type { ReportInput } from "../../common/records/reports";
import type { MainWindow, PageScreenshot } from "../../desktop/desktop";
import type { EngineDeps } from "../../engine/context";

const INPUT: ReportInput = {
  text: "It broke\nand stayed so",
  email: null,
  context: "send-failed",
  diagnosticsToken: null,
  screenshotToken: null,
};

let service: WebService;
let answer: WebAnswer | Promise<WebAnswer>;
let program: TestEngine;
let log: string[];

/** A window whose screenshot has the given size in bytes for each format. */
const aWindow = (size: (type: string, width: number, quality?: number) => number) => {
  const picture: PageScreenshot = {
    width: 4000,
    height: 2000,
    encode: async (type, { width = 4000, quality } = {}) => {
      return { bytes: new Uint8Array(size(type, width, quality)), width, height: width / 2 };
    },
  };
  return { visible: true, capture: async () => picture } as unknown as MainWindow;
};

beforeEach(async () => {
  log = ["2026-01-01 WARN [sync] anna@home.example: Taxes 2025.pdf is gone"];
  answer = { body: { number: "NM-7K3QXZ" } };
  service = await new WebService(() => answer).start();
  start();
  program.store.setSettings({ trackingServiceUrl: `${service.url}/` });
});
afterEach(async () => {
  vi.useRealTimers();
  await program.close();
  service.close();
});

function start(folder?: string, deps: Partial<EngineDeps> = {}): void {
  const note = (_: string, text: string) => void log.push(text);
  program = new TestEngine({
    ...(folder && { folder }),
    deps: { log: { tail: () => log, info: note, warn: note }, ...deps },
  });
}

async function restart(): Promise<void> {
  await program.quit();
  start(program.folder);
  program.engine.startAll();
}

const submit = (changes: Partial<ReportInput> = {}) =>
  program.engine.reports.submit({ ...INPUT, ...changes });

describe("a report", () => {
  it("contains what the user previewed, and nothing private", async () => {
    program.store.upsertAccount(anAccount("anna", { email: "anna@home.example", displayName: "Anna Berg" }));
    const { token, text } = await program.engine.reports.preview("nonsense");
    expect(text).toContain("Context: settings");
    expect(text).toMatch(/^Engine: Node\.js [\d.]+ · Chrome 156\.0$/m);
    expect(text).toContain("1. imap · password · looks like: other");
    expect(text).not.toMatch(/anna|berg|taxes|home\.example/i);
    log.push("written later");
    expect(await submit({ diagnosticsToken: token, email: " bob@example.org " })).toEqual({
      state: "sent",
      number: "NM-7K3QXZ",
    });
    expect(service.calls[0]).toMatchObject({ path: "/v1/reports", headers: { "x-report-prefix": "NM" } });
    expect(service.calls[0]!.body).toEqual({
      source: "desktop",
      text: INPUT.text,
      email: "bob@example.org",
      diagnostics: text,
      screenshot: null,
      context: "send-failed",
      installId: expect.stringMatching(/^[\w-]{32}$/),
    });
    expect(await submit({ diagnosticsToken: token })).toEqual({ state: "error", code: "expired" });
  });

  it.each([
    [{ text: " ab " }, "text"],
    [{ text: "x".repeat(5001) }, "text"],
    [{ email: "bob@example" }, "email"],
    [{ screenshotToken: "unknown" }, "expired"],
  ])("with %o is not sent", async (changes, code) => {
    expect(await submit(changes)).toEqual({ state: "error", code });
    expect(service.calls).toEqual([]);
  });

  it("that the service refuses for good leaves nothing behind", async () => {
    answer = { status: 422, body: "<html>" };
    expect(await submit()).toEqual({ state: "error", code: "refused" });
    expect(await program.engine.reports.status()).toEqual({ pending: [], sent: [] });
    expect(log.at(-1)).toBe("report refused: 422 error");
  });
});

describe("a report that can't be sent now", () => {
  it("waits encrypted, and goes out after a restart", async () => {
    answer = { status: 503, body: { error: "busy" } };
    expect(await submit()).toEqual({ state: "queued" });
    const { pending } = await program.engine.reports.status();
    expect(pending).toMatchObject([{ preview: "It broke", attempts: 1, lastError: "503 busy" }]);
    expect(existsSync(join(program.folder, "reports", "queue.bin"))).toBe(true);
    answer = { body: { number: "NM-ABCDEF" } };
    await restart();
    await expect.poll(() => program.payloads("reports:sent")).toEqual([{ number: "NM-ABCDEF" }]);
    expect(await program.engine.reports.status()).toMatchObject({ pending: [], sent: [{ queued: true }] });
  });

  it("is retried after growing delays, and by hand if it was refused meanwhile", async () => {
    const { reports } = program.engine;
    answer = { body: { number: "NM-123" } };
    await submit();
    const { id, lastError } = (await reports.status()).pending[0]!;
    expect(lastError).toBe("502 bad_response");
    const waits = [];
    for (let n = 0; n < 5; n++) {
      const [item] = (await reports.retry(id)).pending;
      waits.push(Math.round((Date.parse(item!.nextAttemptAt) - Date.now()) / 1000));
    }
    expect(waits).toEqual([60, 300, 900, 3600, 3600]);
    answer = { status: 400 };
    expect((await reports.retry(id)).pending).toMatchObject([{ state: "failed", attempts: 7 }]);
    answer = { body: { number: "ZM47-234567" } };
    expect(await reports.retry(id)).toMatchObject({ pending: [], sent: [{ number: "ZM47-234567" }] });
  });

  it("is not lost when the program quits before the service has answered", async () => {
    answer = new Promise(() => {});
    void submit().catch(() => {});
    await expect.poll(() => service.calls.length).toBe(1);
    answer = { body: { number: "NM-ABCDEF" } };
    await restart();
    await expect.poll(() => program.payloads("reports:sent")).toEqual([{ number: "NM-ABCDEF" }]);
  });

  it("is one of twenty at most; without a network only the first is tried again", async () => {
    service.close();
    for (let n = 0; n < 20; n++) expect(await submit()).toEqual({ state: "queued" });
    expect(await submit()).toEqual({ state: "error", code: "full" });
    program.engine.startAll();
    const attempts = async () =>
      (await program.engine.reports.status()).pending.map(({ attempts }) => attempts);
    await expect.poll(attempts).toEqual([2, ...Array(19).fill(1)]);
  });

  it("stays removed when it is removed while being sent", async () => {
    answer = { status: 503 };
    await submit();
    const { reports } = program.engine;
    const { id } = (await reports.status()).pending[0]!;
    const retried = reports.retry(id);
    await expect.poll(() => service.calls.length).toBe(2);
    await reports.remove(id);
    await retried;
    expect((await reports.status()).pending).toEqual([]);
  });
});

it.each([
  ["its picture as it is", () => 1000, { width: 1600, type: "png" }],
  ["a smaller file", (type: string) => (type === "image/png" ? 2e6 : 1e6), { width: 1600, type: "jpeg" }],
  ["a smaller picture", (_: string, width: number) => width * 1000, { width: 1000, type: "jpeg" }],
  ["no picture that is too large in every form", () => 2e6, null],
])("the window gives %s", async (_, size, expected) => {
  await program.close();
  const window = aWindow(size);
  start(undefined, { window: () => window });
  const shot = await program.engine.reports.capture();
  if (!expected) return expect(shot).toBeNull();
  expect(shot).toMatchObject({ width: expected.width, height: expected.width / 2 });
  expect(shot!.dataUrl).toMatch(`data:image/${expected.type};base64,`);
});
