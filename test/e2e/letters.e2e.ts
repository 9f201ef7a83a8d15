import { beforeAll, expect, test } from "vitest";
import { accountOn } from "../runProgram";
import { mailServers } from "../servers/mailServers";
import { button, editor, program, startProgram } from "./program";

/** Letters that aren't sent at once, from an account whose outgoing server is unreachable. */

const servers = mailServers();
const ann = servers.addUser();

beforeAll(async () => {
  await startProgram();
  const smtp = { host: servers.host, port: 9, secure: false };
  await program.ask("accounts", "add", { ...accountOn(servers, ann, "Ann Lee"), smtp });
  await program.page.reload();
  await button("Drafts").click();
});

const row = (name: string) => program.page.getByRole("row", { name });

async function write(subject: string, text: string): Promise<void> {
  const { page } = program;
  await button("Compose").click();
  await page.getByRole("combobox", { name: "To", exact: true }).fill("ben@example.test");
  await page.getByRole("textbox", { name: "Subject" }).fill(subject);
  await editor().click();
  await page.keyboard.type(text);
}

test("a scheduled letter shows when it will be sent", async () => {
  const { page } = program;
  await write("For later", "Happy birthday!");
  await button("Schedule send").click();
  await page.getByLabel("Send at").fill("2099-05-04T08:00");
  await button("Schedule").click();
  await page.getByText("Scheduled for Mon, May 4, 2099").waitFor();
  await row("For later").getByText("Leaves 5/4/99").waitFor();
});

test("one that can't be sent waits in Drafts, where it can be read and taken back", async () => {
  const { page } = program;
  await program.ask("settings", "set", { undoSendSeconds: 1 });
  await write("From the train", "Two hours of work.");
  // By now it has been autosaved and has a copy on the server, which is deleted while the letter is read.
  await page.waitForTimeout(4000);
  await page.keyboard.press("Control+Enter");
  await row("From the train").getByText("Not sent yet").waitFor();
  await page
    .getByText(/^Not sent yet: it leaves/)
    .first()
    .waitFor();
  expect(await program.ask("tracking", "list")).toEqual([]);
  await row("From the train").click();
  await page.frameLocator("article iframe").getByText("Two hours of work.").waitFor();
  await button("Take back").click();
  await editor().getByText("Two hours of work.").waitFor();
});

test("a discarded letter is restored with its last edits", async () => {
  const { page } = program;
  await editor().click();
  await page.keyboard.type("And more. ");
  await button("Discard draft").click();
  await page.getByText("Draft discarded").waitFor();
  await row("From the train").waitFor({ state: "detached" });
  await page.keyboard.press("z");
  await editor().getByText("And more.").waitFor();
});

test("one that falls due while it is being edited is sent when its card is closed", async () => {
  const { page } = program;
  const [account] = await program.ask("accounts", "list");
  const draft = await program.ask("compose", "newDraft", account!.id);
  // Late enough for a busy machine to have opened it by then.
  const due = Date.now() + 10_000;
  const sendAt = new Date(due).toISOString();
  const to = [{ name: "", email: "ben@example.test" }];
  await program.ask("compose", "saveDraft", { ...draft, to, subject: "Our price", text: "900", sendAt });
  await row("Our price").click();
  const card = page.getByRole("region", { name: "Our price" });
  await card.locator(".tiptap").click();
  await page.keyboard.type("700");
  await page.waitForTimeout(due + 500 - Date.now());
  await card.getByRole("button", { name: "Close (saves draft)" }).click();
  await page.getByText("Sending…").waitFor();
  await row("Our price").getByText("Not sent yet").waitFor();
});
