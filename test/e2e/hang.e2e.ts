import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { beforeAll, expect, test } from "vitest";
import { accountOn } from "../runProgram";
import { type MailUser, mailServers } from "../servers/mailServers";
import { editor, program, startProgram, userData } from "./program";

/** A page that hangs is replaced, and one that is only held up is not. */

const servers = mailServers();
let ann: MailUser;

/** Each function calls the one before it twice. */
const FUNCTIONS = Array.from(
  { length: 40 },
  (_, n) => `@function --f${n + 1}() { --x: --f${n}(); --y: --f${n}(); result: 1px }`,
).join("\r\n");
const ENDLESS = `<style>@function --f0() { result: 1px } ${FUNCTIONS} p { margin: --f40() }</style>`;

const deliver = (subject: string, minutesAgo: number, html: string) =>
  servers.deliver(
    ann,
    [
      "From: Ben <ben@elsewhere.test>",
      `To: ${ann.email}`,
      `Subject: ${subject}`,
      `Date: ${new Date(Date.now() - minutesAgo * 60_000).toUTCString()}`,
      "Content-Type: text/html",
      "",
      html,
    ].join("\r\n"),
  );

async function open(subject: string): Promise<void> {
  await program.page.getByRole("tab", { name: "All" }).click();
  await program.page.locator("[role=row]", { hasText: subject }).click({ noWaitAfter: true });
}

const logs = join(userData, "logs");
const log = () => readdirSync(logs).map((name) => readFileSync(join(logs, name), "utf8"));
const shownText = (text: string) => program.page.frameLocator("article iframe").getByText(text);

beforeAll(async () => {
  ann = servers.addUser();
  await deliver("Endless", 2, `${ENDLESS}<p>Endless words</p>`);
  await deliver("Slow", 3, "<h1>Slow words</h1>");
  await deliver("Harmless", 1, "<h1>Harmless words</h1>");
  await startProgram();
  await program.ask("accounts", "add", accountOn(servers, ann, "Ann Lee"));
  await program.page.reload();
});

test("a page whose browser is stopped for a while is left alone", async () => {
  await program.page.evaluate("window.isSamePage = true");
  program.holdUpWindow(8000);
  await sleep(9500);
  expect(await program.page.evaluate("window.isSamePage")).toBe(true);
});

test("a page that hangs long after anything has happened is replaced", async () => {
  await program.page.evaluate("void setTimeout(() => { for (;;); }, 12_000)");
  await expect.poll(() => log().join()).toContain("stopped answering (script)");
  await program.findNewPage();
});

test("a mail that holds up the window again and again becomes plain text, until the user asks for more", async () => {
  await open("Slow");
  await shownText("Slow words").waitFor();
  const slow = await program.page.locator("[role=row]", { hasText: "Slow" }).getAttribute("data-id");
  const headings = program.page.frameLocator("article iframe").locator("h1");
  // As the page draws a mail: first its own script works, then the browser.
  const holdUp = () =>
    program.page.evaluate(`{
      const mail = { kind: "mail", id: "${slow}" };
      const draw = (part) => {
        nuveloNote(JSON.stringify({ working: [], changing: [], ...part }));
        for (const end = performance.now() + 2500; performance.now() < end; );
      };
      draw({ working: [mail] });
      draw({ changing: [mail] });
      nuveloNote(JSON.stringify({ working: [], changing: [] }));
    }`);
  const note = program.page.getByText("This email is shown as plain text because");
  const holdUpUntilNoted = async () => {
    await holdUp();
    await sleep(1000);
    return note.isVisible();
  };
  await expect.poll(holdUpUntilNoted).toBe(true);
  await shownText("Slow words").waitFor();
  expect(await headings.count()).toBe(0);

  await program.page.getByRole("button", { name: "Show formatting" }).click();
  await headings.waitFor();
  await holdUp();
  await sleep(1000);
  expect(await headings.count()).toBe(1);
});

test("a mail that hangs the page unopened becomes plain text, and the open letter comes back", async () => {
  await program.page.getByRole("tab", { name: "All" }).click();
  const endless = await program.page.locator("[role=row]", { hasText: "Endless" }).getAttribute("data-id");
  // Only a mail that has been downloaded is laid out in advance.
  await program.ask("messages", "body", endless!);
  await program.page.reload();
  await program.page.getByRole("button", { name: "Compose" }).click();
  await editor().fill("Half a letter");
  const [account] = await program.ask("accounts", "list");
  const drafts = async () =>
    (await program.ask("folders", "list", account!.id)).find(({ role }) => role === "drafts")?.totalCount;
  await expect.poll(drafts).toBeGreaterThan(0);

  await open("Harmless");
  await expect.poll(() => log().join()).toContain(`culprit: mail ${endless}`);
  await program.findNewPage();
  await editor().getByText("Half a letter").waitFor();

  await program.stop();
  await startProgram();
  await open("Endless");
  await program.page.getByText("This email is shown as plain text because").waitFor();
  await shownText("Endless words").waitFor();
  await open("Harmless");
  await shownText("Harmless words").waitFor();
  expect(await program.page.frameLocator("article iframe").locator("h1").count()).toBe(1);
});
