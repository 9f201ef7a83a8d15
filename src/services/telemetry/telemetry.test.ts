import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { gunzipSync } from "node:zlib";
import { afterAll, afterEach, beforeEach, expect, it } from "vitest";
import { WebService } from "../../../test/fixtures/webService";
import { DEFAULT_SETTINGS } from "../../common/records/settings";
import { readDestination } from "./crashService";
import { stackFrames } from "./stackFrames";
import { Telemetry } from "./telemetry";

const crashDumps = mkdtempSync(join(tmpdir(), "nuvelo-dumps-"));
let service: WebService;
let telemetry: Telemetry;
const allow = (crashReports: boolean, usage: boolean) =>
  telemetry.onSettingsChanged({
    ...DEFAULT_SETTINGS,
    telemetry: { ...DEFAULT_SETTINGS.telemetry, crashReports, usage },
  });

beforeEach(async () => {
  service = await new WebService(() => ({ status: 500 })).start();
  const dsn = `${service.url.replace("//", "//key@")}/team/7/`;
  telemetry = new Telemetry(
    { dsn, version: "1.2.3", development: false, crashDumps },
    DEFAULT_SETTINGS.telemetry,
  );
});
afterEach(() => service.close());
afterAll(() => rmSync(crashDumps, { recursive: true }));

const calls = (count: number) => expect.poll(() => service.calls.length).toBe(count);

it("an error is sent without its private data", async () => {
  const error = new TypeError('No “ü” for a@b.example at https://x.test/?a "Anna Berg" in /home/anna/x');
  telemetry.captureError(error, "fatal");
  await calls(1);
  const { path, text } = service.calls[0]!;
  expect(path).toBe("/api/team/7/envelope/?sentry_key=key&sentry_version=7");
  const [head, item, event, end] = text.split("\n");
  expect(end).toBe("");
  expect(JSON.parse(item!)).toMatchObject({ type: "event", length: Buffer.byteLength(event!) });
  const { event_id, exception, ...rest } = JSON.parse(event!);
  expect(JSON.parse(head!).event_id).toBe(event_id);
  expect(rest).toMatchObject({ level: "fatal", release: "nuvelo-mail@1.2.3", tags: { process: "main" } });
  const [{ type, value, stacktrace }] = exception.values;
  expect([type, value]).toEqual(["TypeError", "No … for … at … in …"]);
  expect(stacktrace.frames.at(-1).filename).toBe("app:///src/services/telemetry/telemetry.test.ts");
});

it("sends what the user allows, and never more than fifty errors", async () => {
  telemetry.track("pgp.sign");
  telemetry.track("pgp.sign");
  telemetry.track("not a name");
  allow(false, false);
  telemetry.reportWindowError({ message: "not allowed" });
  telemetry.stop();
  allow(true, true);
  for (let n = 0; n < 60; n++) telemetry.reportWindowError({ message: "x" });
  await calls(50);
  telemetry.stop();
  await calls(51);
  const event = JSON.parse(service.calls[50]!.text.split("\n")[2]!);
  expect(service.calls.filter(({ text }) => text.includes("not allowed"))).toEqual([]);
  expect(event.message).toEqual({ formatted: "usage.session" });
  expect(event.contexts.usage).toEqual({ "pgp.sign": 2 });
});

it("uploads a crash dump only while reports are on, and deletes it either way", async () => {
  const pending = join(crashDumps, "pending");
  const crash = (content: string) => {
    mkdirSync(pending, { recursive: true });
    writeFileSync(join(pending, "a.dmp"), content);
    writeFileSync(join(pending, "a.meta"), "");
  };
  allow(false, false);
  crash("while off");
  allow(true, false);
  expect(readdirSync(pending)).toEqual([]);

  crash("while on");
  telemetry.tick();
  expect(readdirSync(pending)).toEqual([]);
  await calls(1);
  const { path, headers, bytes } = service.calls[0]!;
  expect(path).toBe("/api/team/7/minidump/?sentry_key=key");
  const type = { "content-type": headers["content-type"]! };
  const form = await new Response(gunzipSync(bytes), { headers: type }).formData();
  expect(form.get("sentry[release]")).toBe("nuvelo-mail@1.2.3");
  expect(await (form.get("upload_file_minidump") as File).text()).toBe("while on");
});

it.each([null, "", "nonsense", "https://host.test/1", "https://key@host.test/", "ftp://key@host.test/1"])(
  "%s is no address for reports",
  (dsn) => expect(readDestination(dsn)).toBeNull(),
);

it("reads the innermost calls, with paths relative to the program", () => {
  const lines = Array.from(
    { length: 60 },
    (_, n) => `    at call${n} (C:\\Users\\ann\\dist\\core\\a.mjs:${n}:1)`,
  );
  const frames = stackFrames(["Error: x", "    at node:net:5:6", ...lines].join("\r\n"));
  expect(frames.length).toBe(40);
  expect(frames[0]).toEqual({
    function: "call38",
    filename: "app:///dist/core/a.mjs",
    lineno: 38,
    colno: 1,
    in_app: true,
  });
  expect(frames.at(-1)).toMatchObject({ function: "?", filename: "node:net", in_app: false });
  expect(stackFrames("at x (/home/ann/node_modules/y/z.js:1:2)\nat /home/ann/other.js:1:2")).toMatchObject([
    { filename: "app:///other.js" },
    { filename: "app:///node_modules/y/z.js", in_app: false },
  ]);
});
