import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { startDisplay, type TestDisplay } from "../display";
import { TestFeed } from "../fixtures/updateFeed";
import { type WebAnswer, WebService } from "../fixtures/webService";
import { RunningProgram, spawnCore } from "../runProgram";

/** The real program against those of the maker's services that concern the program itself. */

const folder = mkdtempSync(join(tmpdir(), "nuvelo-maker-"));
const userData = join(folder, "data");
const share = join(folder, "share");
const inFolder = (...path: string[]) => join(folder, ...path);
let display: TestDisplay;
let service: WebService;
let answer: WebAnswer = { status: 503 };

beforeAll(async () => {
  display = await startDisplay();
  service = await new WebService(({ path }) => (path === "/v1/reports" ? answer : { status: 404 })).start();
});
afterAll(async () => {
  service.close();
  await display.stop();
  rmSync(folder, { recursive: true, force: true });
});

const sentTo = (start: string) =>
  service.calls.filter(({ path }) => path.startsWith(start)).map(({ text }) => text);

test("a report with a picture of the window waits for the service; an error goes out without its addresses", async () => {
  const env = {
    XDG_DATA_HOME: share,
    NUVELOMAIL_TRACKING_URL: service.url,
    SENTRY_DSN: `${service.url.replace("//", "//key@")}/7`,
  };
  const start = () => RunningProgram.start({ userData, display: display.display, env });
  const program = await start();
  await program.page.evaluate(`void Promise.reject(new Error("no mail from a@b.example"))`);
  await expect.poll(() => sentTo("/api/7/envelope/")[0]).toContain("no mail from …");

  const shot = (await program.ask("reports", "capture"))!;
  expect(shot.bytes).toBeGreaterThan(10_000);
  const { token, text } = await program.ask("reports", "preview", "settings");
  expect(text).toContain("no mail from …");
  const sent = await program.ask("reports", "submit", {
    text: "It broke",
    email: null,
    context: "settings",
    diagnosticsToken: token,
    screenshotToken: shot.token,
  });
  expect(sent).toEqual({ state: "queued" });
  await program.stop();

  answer = { body: { number: "NM-7K3QXZ" } };
  const again = await start();
  const sentReports = async () => (await again.ask("reports", "status")).sent;
  await expect.poll(sentReports).toMatchObject([{ number: "NM-7K3QXZ", queued: true }]);
  const { screenshot, diagnostics } = JSON.parse(sentTo("/v1/reports").at(-1)!);
  expect(`data:${screenshot.type};base64,${screenshot.data}`).toBe(shot.dataUrl);
  expect(diagnostics).toBe(text);
  await again.stop();
});

test("an update found while the program runs is installed after it quits", async () => {
  const source = inFolder("nuvelo-mail");
  mkdirSync(join(source, "scripts"), { recursive: true });
  writeFileSync(join(source, "package.json"), '{"version":"99.0.0"}');
  const build = 'import { mkdirSync } from "node:fs"; mkdirSync("dist/core", { recursive: true });';
  writeFileSync(join(source, "scripts", "build.mjs"), build);
  execFileSync("tar", ["-czf", inFolder("package.tar.gz"), "-C", folder, "nuvelo-mail"]);
  const feed = await new TestFeed(readFileSync(inFolder("package.tar.gz"))).start();
  feed.offer("99.0.0");
  feed.documents.version = { version: "99.0.0" };

  const { feedUrl, keyFile = "" } = feed.makerServices.updates;
  const core = spawnCore({
    userData,
    display: display.display,
    env: {
      XDG_DATA_HOME: share,
      NUVELOMAIL_UPDATE_URL: feedUrl,
      NUVELOMAIL_UPDATE_TRUST: keyFile,
      NUVELOMAIL_UPDATE_SIGNAL_MS: "1000",
    },
  });
  const log = () => readFileSync(join(userData, "logs", "nuvelo-mail.log"), "utf8");
  await expect.poll(() => log()).toContain("state=downloaded version=99.0.0");
  expect(existsSync(join(share, "nuvelo-mail", "program"))).toBe(false);
  const ended = once(core, "exit");
  core.kill();
  await ended;
  expect(existsSync(join(share, "nuvelo-mail", "program", "dist", "core"))).toBe(true);
  feed.close();
});
