import { type ParsedMail, simpleParser } from "mailparser";
import { beforeAll, expect, test, vi } from "vitest";
import { type MailUser, mailServers } from "../servers/mailServers";
import { readMailbox } from "../servers/readMailbox";
import { addAccount } from "./addAccount";
import { button, drag, editor, program, startProgram } from "./program";

/** The first minutes with the program: adding an account, writing a letter and sending it. */

const servers = mailServers();
let ann: MailUser;
let ben: MailUser;

beforeAll(async () => {
  [ann, ben] = [servers.addUser(), servers.addUser()];
  await startProgram();
});

async function received(user: MailUser, folder = "INBOX"): Promise<ParsedMail> {
  const raw = await vi.waitFor(
    async () => {
      const last = (await readMailbox(servers, user, folder)).at(-1);
      if (!last) throw new Error("Nothing has arrived");
      return last.raw;
    },
    { timeout: 90_000, interval: 300 },
  );
  return simpleParser(Buffer.from(raw, "latin1"), { skipImageLinks: true });
}

test("a newcomer connects an account", async () => {
  const { page } = program;
  await page.getByText("Welcome to Nuvelo Mail").waitFor();
  await addAccount(page, { host: servers.host, ...servers.ports }, ann, "Ann Lee");
});

test("a letter with a picture arrives as it was written", async () => {
  const { page } = program;
  await program.ask("settings", "set", { undoSendSeconds: 0 });
  await button("Compose").click();
  await page.getByRole("combobox", { name: "To" }).fill(ben.email);
  await page.getByRole("textbox", { name: "Subject" }).fill("Grüße aus dem Garten");
  await editor().click();
  await page.keyboard.type("Look at ");
  await page.keyboard.press("Control+b");
  await page.keyboard.type("this");
  await page.keyboard.press("Control+b");
  await page.keyboard.press("Enter");
  await page.evaluate(`(async () => {
    const canvas = new OffscreenCanvas(40, 30);
    canvas.getContext("2d").fillRect(0, 0, 20, 20);
    const blob = await canvas.convertToBlob({ type: "image/png" });
    const data = new DataTransfer();
    data.items.add(new File([blob], "garden.png", { type: "image/png" }));
    const event = { clipboardData: data, bubbles: true, cancelable: true };
    document.querySelector(".tiptap").dispatchEvent(new ClipboardEvent("paste", event));
  })()`);
  const garden = editor().getByRole("img", { name: "garden" });
  await garden.waitFor();
  await page.keyboard.press("Enter");
  await page.keyboard.type("Yours");
  // Moved, not copied: the browser offers a picture of the page as a file, too.
  await drag(garden, editor().getByText("Yours"));
  for (let n = 0; n < 3; n++) await page.keyboard.press("Control+Enter");
  await editor().waitFor({ state: "detached" });

  const mail = await received(ben);
  expect(mail.subject).toBe("Grüße aus dem Garten");
  expect(mail.from?.text).toContain("Ann Lee");
  expect(mail.text).toMatch(/^Look at this\n\n.*\[garden\]/);
  expect(mail.html).toContain('<p style="margin:0">Look at <strong>this</strong></p>');
  const [picture] = mail.attachments;
  expect(picture).toMatchObject({ contentType: "image/png", related: true });
  expect(mail.html).toContain(`src="cid:${picture!.cid}"`);
  await new Promise((resolve) => setTimeout(resolve, 2000));
  expect(await readMailbox(servers, ben, "INBOX")).toHaveLength(1);
});

test("a closed draft is stored on the server, and deleted there when it is discarded", async () => {
  const { page } = program;
  await button("Compose").click();
  await page.getByRole("textbox", { name: "Subject" }).fill("Later");
  await editor().click();
  await page.keyboard.type("Not yet");
  await button("Close (saves draft)").click();
  await page.getByText("Draft saved").waitFor();
  expect((await received(ann, "Drafts")).text).toContain("Not yet");

  await button("Drafts").click();
  await page.getByRole("row", { name: "Later" }).click();
  const card = page.getByRole("region", { name: "Later" });
  await card.getByText("Not yet").waitFor();
  await card.getByRole("button", { name: "Discard draft" }).click();
  await expect.poll(() => readMailbox(servers, ann, "Drafts")).toEqual([]);
});

test("a letter is written by keyboard alone, and its last words survive a quit on a busy machine", async () => {
  const { page } = program;
  const [account] = await program.ask("accounts", "list");
  const identities = account!.identities.map((own) => ({
    ...own,
    signatureHtml: "<p>Ann, garden office</p>",
  }));
  await program.ask("accounts", "update", account!.id, { identities });
  await page.keyboard.press("c");
  await editor().waitFor();
  await page.keyboard.type(`${ben.email},`);
  await page.keyboard.press("Tab");
  await page.keyboard.type("Roses");
  await page.keyboard.press("Tab");
  await page.keyboard.type("They bloom.");
  // From another program, such a file has no path here, so all of it has to reach the core.
  await page.evaluate(`(() => {
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File([new Uint8Array(15_000_000)], "roses.zip", { type: "application/zip" }));
    const event = { clipboardData, bubbles: true, cancelable: true };
    document.activeElement.dispatchEvent(new ClipboardEvent("paste", event));
  })()`);
  // Click below the signature, which typing there must leave intact.
  await page.locator(".compose-body").click({ position: { x: 100, y: 250 } });
  await page.keyboard.type("P.S. Red ones.");
  program.holdUpWindow(4000);
  await program.stop();

  await startProgram();
  await button("Drafts").click();
  await program.page.getByRole("row", { name: "Roses" }).click();
  await editor().getByText("P.S. Red ones.").waitFor();
  await program.page.getByText("roses.zip").waitFor();
  expect(await editor().innerText()).toMatch(/^They bloom\.\s+Ann, garden office\s+P\.S\. Red ones\.$/);
});
