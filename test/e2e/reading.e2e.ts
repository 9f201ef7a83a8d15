import { afterAll, beforeAll, expect, test } from "vitest";
import { WebService } from "../fixtures/webService";
import { accountOn } from "../runProgram";
import { type MailUser, mailServers } from "../servers/mailServers";
import { readMailbox, withClient } from "../servers/readMailbox";
import { program, startProgram } from "./program";

/** Mail that arrives, is read and answered, and what its sender and its server learn of it. */

const servers = mailServers();
let ann: MailUser;
let ben: MailUser;
const stranger = new WebService(() => ({
  headers: { "content-type": "image/svg+xml" },
  body: '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="30"><rect width="40" height="30"/></svg>',
}));
const asked = () => stranger.calls.map(({ path }) => path);

beforeAll(async () => {
  [ann, ben] = [servers.addUser(), servers.addUser()];
  await stranger.start();
  await startProgram();
  await program.ask("settings", "set", { undoSendSeconds: 0 });
  await program.ask("accounts", "add", accountOn(servers, ann, "Ann Lee"));
  // A start without an account has opened the wizard, which is not needed now.
  await program.page.reload();
});
afterAll(() => stranger.close());

const letter = (subject: string, type: string, text: string) =>
  [
    `From: Ben <${ben.email}>`,
    `To: Ann Lee <${ann.email}>`,
    `Subject: ${subject}`,
    `Date: ${new Date().toUTCString()}`,
    `Message-ID: <${subject.replace(/\W/g, "")}@elsewhere.test>`,
    "MIME-Version: 1.0",
    `Content-Type: ${type}`,
    "",
    text,
    "",
  ].join("\r\n");

/** Opens a message as soon as it is listed. */
async function open(subject: string): Promise<void> {
  await program.page.getByRole("tab", { name: "All" }).click();
  await program.page.locator("[role=row]", { hasText: subject }).click();
}

test("a mail is marked read locally and on its server, and unread again on request", async () => {
  await servers.deliver(
    ann,
    letter("Your sign-in code is 123-456", "text/plain", "It works for ten minutes."),
  );
  await open("Your sign-in code");
  await program.page.getByText("123456", { exact: true }).waitFor();
  const flags = async () => (await readMailbox(servers, ann, "INBOX"))[0]?.flags;
  await expect.poll(flags).toEqual(["\\Seen"]);
  await program.page.keyboard.press("u");
  await expect.poll(flags).toEqual([]);
  await program.page.waitForTimeout(1500);
  expect(await flags()).toEqual([]);
});

test("a mail that another device files stays open, and can be moved back", async () => {
  await servers.deliver(ann, letter("Filed elsewhere", "text/plain", "A long text to read."));
  await open("Filed elsewhere");
  const text = program.page.frameLocator("article iframe").getByText("A long text to read.");
  await text.waitFor();
  await withClient(servers, ann, async (client) => {
    await client.mailboxOpen("INBOX");
    await client.messageMove("*", "Archive");
  });
  const note = program.page.getByText("In Archive", { exact: true });
  await note.waitFor();
  await text.waitFor();
  await program.page.getByRole("button", { name: "Move back" }).click();
  const inbox = async () => (await readMailbox(servers, ann, "INBOX")).map(({ raw }) => raw);
  await expect.poll(inbox).toContainEqual(expect.stringContaining("Subject: Filed elsewhere"));
  await text.waitFor();
  await note.waitFor({ state: "hidden" });
});

test("a picture is fetched when the reader asks, and not before", async () => {
  await servers.deliver(
    ann,
    letter("Pictures", "text/html", `<p>See:</p><img src="${stranger.url}/look.svg">`),
  );
  await open("Pictures");
  await program.page.getByText("1 remote image blocked.").waitFor();
  await program.page.waitForTimeout(500);
  expect(asked()).toEqual([]);
  await program.page.getByRole("button", { name: "Load images" }).click();
  await expect
    .poll(() =>
      program.page
        .frameLocator("article iframe")
        .locator("img")
        .evaluate((picture) => picture.naturalWidth),
    )
    .toBe(40);
  expect(asked()).toEqual(["/look.svg"]);
});

test("accepting an invitation notifies its organiser", async () => {
  const start = new Date(Date.now() + 86_400_000).toISOString().replace(/[-:]|\.\d+/g, "");
  const event = [
    "BEGIN:VCALENDAR",
    "VERSION:2.0",
    "METHOD:REQUEST",
    "BEGIN:VEVENT",
    "UID:walk-1",
    "SUMMARY:A walk",
    `DTSTART:${start}`,
    `ORGANIZER;CN=Ben:mailto:${ben.email}`,
    `ATTENDEE;PARTSTAT=NEEDS-ACTION;CN=Ann Lee:mailto:${ann.email}`,
    "END:VEVENT",
    "END:VCALENDAR",
  ];
  await servers.deliver(ann, letter("Invitation", "text/calendar; method=REQUEST", event.join("\r\n")));
  await open("Invitation");
  await program.page.getByRole("heading", { name: "A walk" }).waitFor();
  await program.page.getByRole("button", { name: "Accept" }).click();
  // "Sent" may replace the "reply sent" notice at once, but this text stays.
  await program.page.getByText(/^You accepted on/).waitFor();
  await expect
    .poll(async () => (await readMailbox(servers, ben, "INBOX"))[0]?.raw ?? "")
    .toMatch(/method=REPLY/i);
});
