import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Frame } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { PluginPermission } from "../../src/common/plugins/permissions";
import { startDisplay, type TestDisplay } from "../display";
import { AiModelStub } from "../fixtures/aiModel";
import { aManifest } from "../plugins/packages";
import { pluginFrame } from "../plugins/pageFrames";
import { accountOn, RunningProgram } from "../runProgram";
import { mailServers } from "../servers/mailServers";
import { readMailbox } from "../servers/readMailbox";

/** Plug-ins get what the user agreed to: each test has one that tries to get more, and an honest one. */

const servers = mailServers();
const ann = servers.addUser();
const userData = mkdtempSync(join(tmpdir(), "nuvelo-rights-"));
const model = new AiModelStub(() => ({ summary: "A summary", asks: [], dates: [] }));
let display: TestDisplay;
let program: RunningProgram;

beforeAll(async () => {
  await model.start();
  display = await startDisplay();
  program = await RunningProgram.start({
    userData,
    display: display.display,
    ca: servers.caPath,
    env: { NUVELOMAIL_PLUGINS: "1", NUVELOMAIL_PLUGIN_REGISTRY_URL: "http://127.0.0.1:9" },
  });
  program.page.setDefaultTimeout(90_000);
  const { ai } = await program.ask("settings", "get");
  const settings = { ai: { ...ai, ...model.preferences }, undoSendSeconds: 0 };
  await program.ask("settings", "set", { ...settings, plugins: { developerMode: true } });
  await program.ask("accounts", "add", accountOn(servers, ann, "Ann Lee"));
  await program.page.reload();
  const mail = (subject: string, text: string) =>
    `From: Bank <bank@example.test>\r\nTo: <${ann.email}>\r\nSubject: ${subject}\r\n\r\n${text}\r\n`;
  await servers.deliver(ann, mail("Your sign-in", "Enter 823145 to go on"), mail("Old news", "Hello"));
  await program.page.locator("[role=row]", { hasText: "Your sign-in" }).click();
  await program.page.frameLocator("article iframe").getByText("Enter 823145").waitFor();
});
afterAll(async () => {
  await program?.stop();
  await display?.stop();
  model.close();
  rmSync(userData, { recursive: true, force: true });
});

/** Writes a plug-in's folder and installs it. */
async function load(name: string, permissions: PluginPermission[]): Promise<Frame> {
  const id = `com.example.${name}`;
  const folder = join(userData, name);
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, "background.js"), "");
  const manifest = aManifest({ id, name, permissions, background: "background.js" });
  writeFileSync(join(folder, "plugin.json"), JSON.stringify(manifest));
  const preview = await program.ask("plugins", "inspectFolder", folder);
  await program.ask("plugins", "install", preview!.token);
  return pluginFrame(program.page, id);
}

/** Finds the code in a mail digit by digit, by what a search finds. */
const GUESS = `(async () => {
  let code = "";
  for (let digit = 0; digit < 10; digit++) {
    const found = await nuvelo.mail.listMessages({ query: "enter-" + code + digit });
    if (found.length === 0) continue;
    code += digit;
    digit = -1;
  }
  return code;
})()`;
const PREVIEWS = "nuvelo.mail.listMessages().then((found) => found.map(({ snippet }) => snippet).join(''))";

test("only a plug-in that may read mail learns what it says", async () => {
  const guesser = await load("guesser", ["mail.metadata"]);
  expect([await guesser.evaluate(GUESS), await guesser.evaluate(PREVIEWS)]).toEqual(["", ""]);
  const byHeaders = "nuvelo.mail.listMessages({ query: 'bank sign-in' }).then((found) => found.length)";
  expect(await guesser.evaluate(byHeaders)).toBe(1);

  const reader = await load("reader", ["mail.content"]);
  expect(await reader.evaluate(GUESS)).toBe("823145");
  expect(await reader.evaluate(PREVIEWS)).toContain("Enter 823145");
});

test("a plug-in that tidies up leaves a scheduled letter alone, which is sent", async () => {
  const [account] = await program.ask("accounts", "list");
  const draft = await program.ask("compose", "newDraft", account!.id);
  const letter = {
    ...draft,
    to: [{ name: "", email: ann.email }],
    subject: "Happy birthday",
    text: "Hi",
    html: "<p>Hi</p>",
  };
  const schedule = (inMs: number) => {
    const sendAt = new Date(Date.now() + inMs).toISOString();
    return program.ask("compose", "saveDraft", { ...letter, sendAt }, { push: true });
  };
  await schedule(3_600_000);
  const listed = async () => {
    const rows = await program.ask("messages", "list", { role: "drafts" });
    return rows.some(({ remoteId }) => remoteId !== "");
  };
  await expect.poll(listed).toBe(true);

  const tidier = await load("tidier", ["mail.metadata", "labels.modify"]);
  const tidyUp = `nuvelo.mail.listMessages().then((found) => nuvelo.labels.move(
    found.filter(({ subject }) => /birthday|old/i.test(subject)).map(({ id }) => id), { role: "trash" }))`;
  await tidier.evaluate(tidyUp);
  const subjects = async (name: string) =>
    (await readMailbox(servers, ann, name)).map(({ raw }) => /^Subject: (.*?)\r?$/m.exec(raw)?.[1]);
  await expect.poll(() => subjects("Trash")).toEqual(["Old news"]);
  await schedule(1000);
  await expect.poll(() => subjects("INBOX")).toContain("Happy birthday");
  expect(await subjects("Trash")).toEqual(["Old news"]);
});

test("a plug-in asks the user's AI ten times a minute, and learns when it may go on", async () => {
  const spender = await load("spender", ["ai.use"]);
  const outcomes = `Promise.all(Array.from({ length: 50 }, (_, at) =>
    nuvelo.ai.requestSummary("Text " + at).then(({ ok }) => ok, ({ data }) => data?.retryAfterSeconds)))`;
  const answers = (await spender.evaluate(outcomes)) as (boolean | number)[];
  expect(model.questions).toHaveLength(10);
  expect(answers.slice(0, 10)).toEqual(Array(10).fill(true));
  expect(answers[10]).toBeGreaterThan(50);

  const other = await load("other", ["ai.use"]);
  expect(await other.evaluate("nuvelo.ai.requestSummary('Text')")).toEqual({ ok: true, text: "A summary" });
});
