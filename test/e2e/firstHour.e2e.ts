import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { simpleParser } from "mailparser";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { CuttableRelay } from "../servers/cuttableRelay";
import { fillLargeMailbox } from "../servers/largeMailbox";
import { type MailUser, mailServers } from "../servers/mailServers";
import { readMailbox } from "../servers/readMailbox";
import { addAccount, type TypedServers } from "./addAccount";
import { button, editor, program, startProgram } from "./program";

/**
 * Anna's first hour with the program, on a mailbox of 20,000 messages. Each test continues where the previous one
 * ended. With PICTURES=FOLDER, it saves a screenshot of each stage there.
 */

const MESSAGES = 20_000;
const servers = mailServers();
const [anna, ben] = [servers.addUser("anna"), servers.addUser("ben")];
let imap: CuttableRelay;
let smtp: CuttableRelay;
let typed: TypedServers;

beforeAll(async () => {
  await fillLargeMailbox(servers, anna, MESSAGES);
  [imap, smtp] = [
    await new CuttableRelay(servers.ports.imaps).start(),
    await new CuttableRelay(servers.ports.submissions).start(),
  ];
  typed = { host: servers.host, imaps: imap.port, submissions: smtp.port };
  await startProgram();
});
afterEach(async ({ task }) => {
  if (task.result?.state === "fail") await picture("failed");
});
afterAll(() => {
  imap?.close();
  smtp?.close();
});

const row = (name: string) => program.page.getByRole("row", { name }).first();
const said = (text: string | RegExp) => program.page.getByText(text).first().waitFor();
const letterText = (text: string) =>
  program.page.frameLocator("article iframe").getByText(text).first().waitFor();
const openInbox = () => button(/^Inbox/).click();

async function openSettings(section: string): Promise<void> {
  await button("Settings").click();
  await program.page.getByRole("navigation").getByRole("button", { name: section, exact: true }).click();
}

async function picture(name: string): Promise<void> {
  const folder = process.env.PICTURES;
  if (!folder) return;
  mkdirSync(folder, { recursive: true });
  // Move the mouse away to hide the last tooltip, and wait for the notices to disappear.
  await program.page.mouse.move(1000, 4);
  await program.page.evaluate(() => new Promise((drawn) => setTimeout(drawn, 5000)));
  await program.page.screenshot({ path: join(folder, `${name}.png`) });
}

const subjectsIn = async (user: MailUser, folder: string) =>
  (await readMailbox(servers, user, folder)).map(({ raw }) => /^Subject: (.*)\r$/m.exec(raw)?.[1]);
const onServer = (user: MailUser, folder: string, subjects: string[]) =>
  vi.waitFor(async () => expect(await subjectsIn(user, folder)).toEqual(subjects), {
    timeout: 60_000,
    interval: 300,
  });

test("an account is added, and its mailbox fills in", async () => {
  await said("Welcome to Nuvelo Mail");
  await picture("welcome");
  await addAccount(program.page, typed, anna, "Anna Berger");
  // The sorting notice disappears after a while, so wait for both at once.
  const sorted = program.page.getByText(/^Sorted [\d,]+ emails: /).first();
  await Promise.all([
    row("Re: Harbour office: moving plan").waitFor({ timeout: 240_000 }),
    sorted.waitFor({ timeout: 240_000 }),
  ]);
  // If the sorting took long, it showed its own screen.
  if (await button("Done").isVisible()) await button("Done").click();
  const [account] = await program.ask("accounts", "list");
  const inbox = async () =>
    (await program.ask("folders", "list", account!.id)).find(({ role }) => role === "inbox")!.totalCount;
  // If the download takes minutes, the sorting doesn't wait for it to finish.
  await expect.poll(inbox).toBeGreaterThan(MESSAGES / 3);
});

test("mail of all kinds opens", async () => {
  await row("Re: Harbour office: moving plan").click();
  await letterText("Then we are ready, I think!");
  await picture("inbox");
  await row("งานเลี้ยงเปิดสำนักงานใหม่").click();
  await letterText("ที่จอดรถอยู่ด้านหลังอาคาร");
  await row("見積書のご確認のお願い").click();
  await letterText("170gの用紙で承ります");
  await row("Urgent: your account will be closed today").click();
  await said("This email looks risky");
  await picture("risky");
  await row("Invitation: Harbour office: walk-through").click();
  await said("Your reply goes to the organizer only.");
  await picture("invitation");
});

test("a search finds mail by its content", async () => {
  const field = program.page.getByPlaceholder("Search mail");
  await field.fill("then we are ready");
  await field.press("Enter");
  await row("Re: Harbour office: moving plan").click();
  await letterText("Then we are ready, I think!");
  // Words from the middle of sentences written without spaces.
  for (const [word, subject] of [
    ["ที่จอดรถ", "งานเลี้ยงเปิดสำนักงานใหม่"],
    ["อาคาร", "งานเลี้ยงเปิดสำนักงานใหม่"],
    ["見積", "見積書のご確認のお願い"],
    ["確認", "見積書のご確認のお願い"],
  ] as const) {
    await field.fill(word);
    await field.press("Enter");
    await row("Re: Harbour office: moving plan").waitFor({ state: "detached" });
    await row(subject).waitFor();
  }
  // First back to the results, then to the inbox.
  await field.press("Escape");
  await program.page.keyboard.press("Escape");
});

test("mail is archived and brought back, snoozed and labelled", async () => {
  const { page } = program;
  await row("Can you review my talk?").click();
  await page.keyboard.press("e");
  await said("Archived");
  await onServer(anna, "Archive", ["Can you review my talk?"]);
  await page.keyboard.press("z");
  await row("Can you review my talk?").waitFor();
  await onServer(anna, "Archive", []);

  await row("Q3 figures for the board").click();
  await page.keyboard.press("b");
  await page.getByRole("dialog").getByText("Tomorrow", { exact: true }).click();
  await said("Snoozed until");
  await button("Snoozed").click();
  await row("Q3 figures for the board").waitFor();
  await openInbox();

  await row("Re: Harbour office: moving plan").click({ button: "right" });
  await page.getByRole("menuitem", { name: "New label…" }).click();
  await page.getByLabel("Label name").fill("Moving");
  await page.keyboard.press("Enter");
  await said('Label "Moving" added');
});

test("a signature is written and a rule made", async () => {
  const { page } = program;
  await openSettings("Signatures");
  await page.getByLabel("Company").fill("Northlight");
  await openSettings("Rules");
  await button("New rule").click();
  await page.getByLabel("Rule name").fill("Parcels");
  await page.getByPlaceholder("text").fill("parcelpost.example");
  await button(/^Then: Mark as read/).click();
  await page.getByRole("option", { name: "Apply label" }).click();
  await button(/^Choose a label/).click();
  await page.getByRole("option", { name: "Moving" }).click();
  await button("Save rule").click();
  await said('If from contains "parcelpost.example" → label Moving');
  await button("Run now on inbox").click();
  await said(/^Rules applied to [\d,]+ messages$/);
  await openInbox();
});

test("a reply with a picture and a forwarded attachment arrive", async () => {
  const { page } = program;
  await program.ask("settings", "set", { undoSendSeconds: 0 });
  const question = `From: Ben Okoro <${ben.email}>\r\nTo: ${anna.email}\r\nSubject: Which wall?\r\n\r\nThe left one?\r\n`;
  await servers.deliver(anna, question);
  await row("Which wall?").click();
  await letterText("The left one?");
  await page.keyboard.press("r");
  await editor().waitFor();
  await page.keyboard.type("This one:");
  await page.keyboard.press("Enter");
  await page.evaluate(`(async () => {
    const canvas = new OffscreenCanvas(480, 220);
    const paper = canvas.getContext("2d");
    const wall = (colour, ...place) => {
      paper.fillStyle = colour;
      paper.fillRect(...place);
    };
    wall("#e9e2d6", 0, 0, 480, 220);
    wall("#c96f4a", 0, 0, 170, 180);
    wall("#7fa3b8", 270, 40, 120, 90);
    wall("#8a7660", 0, 180, 480, 40);
    const data = new DataTransfer();
    data.items.add(new File([await canvas.convertToBlob()], "wall.png", { type: "image/png" }));
    const event = { clipboardData: data, bubbles: true, cancelable: true };
    document.querySelector(".tiptap").dispatchEvent(new ClipboardEvent("paste", event));
  })()`);
  await editor().getByRole("img", { name: "wall" }).waitFor();
  await picture("reply");
  await page.keyboard.press("Control+Enter");
  await onServer(ben, "INBOX", ["Re: Which wall?"]);

  await button("Snoozed").click();
  await row("Q3 figures for the board").click();
  await letterText("here are the Q3 figures");
  await page.keyboard.press("f");
  await editor().waitFor();
  await page.getByRole("combobox", { name: "To", exact: true }).fill(ben.email);
  await page.keyboard.press("Control+Enter");
  await onServer(ben, "INBOX", ["Re: Which wall?", "Fwd: Q3 figures for the board"]);
  const mails = await readMailbox(servers, ben, "INBOX");
  const [reply, forward] = await Promise.all(
    mails.map(({ raw }) => simpleParser(Buffer.from(raw, "latin1"), { skipImageLinks: true })),
  );
  expect(reply!.text).toContain("Anna Berger\nNorthlight");
  expect(reply!.attachments.map(({ related }) => related)).toEqual([true]);
  expect(forward!.attachments.map(({ filename }) => filename)).toEqual(["q3-figures.csv", "q3-summary.pdf"]);
  await openInbox();
});

test("a key is made, and the next mail is signed with it", async () => {
  const { page } = program;
  await openSettings("Security & privacy");
  await button("Generate key").click();
  await button("Create").click();
  await said("secret");
  await openInbox();
  await button("Compose").click();
  await page.getByRole("combobox", { name: "To", exact: true }).fill(ben.email);
  await page.getByRole("textbox", { name: "Subject" }).fill("Really me");
  expect(await page.getByLabel("Sign", { exact: true }).isChecked()).toBe(true);
  await page.keyboard.press("Control+Enter");
  await onServer(ben, "INBOX", expect.arrayContaining(["Really me"]));
  expect((await readMailbox(servers, ben, "INBOX")).at(-1)!.raw).toContain("BEGIN PGP SIGNATURE");
});

test("a scheduled mail waits in Drafts with its send time", async () => {
  const { page } = program;
  await button("Compose").click();
  await page.getByRole("combobox", { name: "To", exact: true }).fill(ben.email);
  await page.getByRole("textbox", { name: "Subject" }).fill("Happy birthday");
  await button("Schedule send").click();
  await page.getByLabel("Send at").fill("2099-05-04T08:00");
  await button("Schedule").click();
  await said("Scheduled");
  await button("Drafts").click();
  await row("Happy birthday").click();
  expect(await page.getByLabel("Send at").inputValue()).toBe("2099-05-04T08:00");
  await button("Discard draft").click();
  await openInbox();
});

test("a sender is blocked, and a whole tab archived and brought back", async () => {
  const { page } = program;
  await page.getByRole("tab", { name: /Promotions/ }).click();
  await row("Rail Europa").click({ button: "right" });
  await page.getByRole("menuitem", { name: "Block Rail Europa" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Block", exact: true }).click();
  await said("Blocked Rail Europa");

  await page.getByRole("tab", { name: /Social/ }).click();
  await row("LinkedIn").waitFor();
  await page.getByRole("checkbox").first().click();
  await page.getByRole("button", { name: /^Select all [\d,]+ messages in Social/ }).click();
  await button("Archive (e)").click();
  await said(/^Archived [\d,]+ messages$/);
  await button(/^Undo/).click();
  await row("LinkedIn").waitFor();
  await openInbox();
});

test("a second account joins the first", async () => {
  await button("Add account").click();
  await addAccount(program.page, typed, ben, "Anna at work");
  await row("Re: Which wall?").waitFor();
  await picture("two-accounts");
});

test("changes made offline survive a crash and are applied once", async () => {
  const { page } = program;
  imap.cut();
  smtp.cut();
  await row("Can you review my talk?").click();
  await letterText("I speak about reusing old quay walls");
  await page.keyboard.press("e");
  await button("Compose").click();
  await page.getByRole("combobox", { name: "To", exact: true }).fill(ben.email);
  await page.getByRole("textbox", { name: "Subject" }).fill("From the train");
  await editor().click();
  await page.keyboard.type("No signal here.");
  await page.keyboard.press("Control+Enter");
  await said("Not sent yet");

  await program.stop("SIGKILL");
  await startProgram();
  await row("Re: Harbour office: moving plan").waitFor();
  imap.restore();
  smtp.restore();
  await row("From the train").waitFor({ timeout: 240_000 });
  await onServer(anna, "Archive", ["Can you review my talk?"]);
  const all = ["Re: Which wall?", "Fwd: Q3 figures for the board", "Really me", "From the train"];
  await onServer(anna, "Sent", expect.arrayContaining(all));
  await onServer(ben, "INBOX", all);
});

test("language, colours and lock follow the user's settings", async () => {
  const { page } = program;
  await openSettings("Appearance");
  await page.getByRole("radio", { name: "Dark" }).click();
  await openSettings("Security & privacy");
  await page.getByLabel("New PIN").fill("2580");
  await page.getByLabel("Confirm PIN").fill("2580");
  await button("Save PIN").click();
  await page.getByRole("switch", { name: "Enable app lock" }).click();
  await page.getByText("PIN saved").waitFor({ state: "detached" });
  await openInbox();
  await row("Re: Harbour office: moving plan").click();
  await letterText("Then we are ready, I think!");
  await picture("dark");

  await openSettings("Security & privacy");
  await button("Lock now").click();
  await said("Nuvelo Mail is locked");
  await page.getByPlaceholder("PIN").fill("2580");
  await page.keyboard.press("Enter");
  await openSettings("General");
  await button("Language: English").click();
  await page.getByRole("option", { name: /Thai/ }).click();
  await said("ตั้งค่า");
  await picture("thai");
});
