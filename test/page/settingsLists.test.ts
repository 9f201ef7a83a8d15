import { expect, test } from "vitest";
import { asked, core, openPage, page } from "./openPage";

/** The lists that people keep in the settings. */

const button = (name: string) => page.getByRole("button", { name, exact: true });
const openSection = async (name: string) => {
  await button("Settings").click();
  await button(name).click();
};
const choose = async (menu: RegExp, option: string) => {
  await page.getByRole("button", { name: menu }).last().click();
  await page.getByRole("option", { name: option, exact: true }).click();
};
const TEMPLATE = {
  id: "t",
  accountId: null,
  name: "Answer",
  subject: "",
  html: "<p>Yes</p>",
  text: "Yes",
  quick: false,
  position: 0,
  updatedAt: "",
};

test("an alias is added, renamed and made the default in quick succession, and new mail can be sent from it", async () => {
  await openPage({ accounts: 1 });
  await openSection("Accounts");
  await button("Add alias").click();
  await page.keyboard.type("hello@");
  await page.keyboard.press("Enter");
  await page.getByText("Enter a valid email address.").waitFor();
  await page.getByRole("textbox", { name: "Alias address" }).fill("hello@example.com");
  await page.keyboard.press("Enter");
  await page.getByText("Alias added").waitFor();
  await page.getByRole("textbox", { name: "Sender name" }).last().fill("Hello Desk");
  await page
    .getByRole("group", { name: "hello@example.com" })
    .getByRole("textbox")
    .last()
    .fill("desk@example.com");
  await button("Use by default").click();
  const alias = { email: "desk@example.com", name: "Hello Desk", isDefault: true };
  await expect.poll(() => core.program.store.getAccount("a1")!.identities[1]).toMatchObject(alias);
  await page.keyboard.press("Escape");
  await page.keyboard.press("c");
  await page.getByRole("button", { name: /Hello Desk/ }).waitFor();
});

test("encrypting by default can be switched on", async () => {
  await openPage({ accounts: 1 });
  await openSection("Security & privacy");
  const own = () => core.program.store.getAccount("a1")!.identities[0]!;
  await core.program.engine.security.pgpGenerate({ identityEmail: own().email, name: "", passphrase: null });
  await page.getByLabel("Encrypt by default when possible").click();
  await expect.poll(() => own().pgp?.encryptByDefault).toBe(true);
});

test("a label gets the chosen colour, and its name must be unique", async () => {
  await openPage();
  await openSection("Inbox & labels");
  await button("Colour").last().click();
  await page.getByRole("radio", { name: "Colour 3" }).click();
  const name = page.getByPlaceholder("Label name");
  await name.fill("Work");
  await page.keyboard.press("Enter");
  await expect
    .poll(() => core.program.store.labels.list().at(-1))
    .toMatchObject({ name: "Work", color: "#0EA5A4" });
  await name.fill("work");
  await page.keyboard.press("Enter");
  await page.getByText("A label with that name already exists.").waitFor();
});

test("a sender's mail goes to the tab that was chosen for it, and half a domain is refused", async () => {
  await openPage();
  await openSection("Inbox & labels");
  const [message] = core.messages("", "a1:INBOX");
  const domain = message!.from!.email.split("@")[1]!;
  const sender = page.getByRole("textbox", { name: "Sender rules" });
  await sender.fill("@shop");
  await page.keyboard.press("Enter");
  await page.getByText("Enter an email address or @domain.").waitFor();
  await sender.fill(`@${domain}`);
  await page.keyboard.press("Enter");
  await page.getByText(/^Saved\. [1-9]\d* messages moved\.$/).waitFor();
  expect(core.program.store.getMessage(message!.id)!.category).toBe("promotions");
});

test("a rule files mail that is already in the inbox", async () => {
  await openPage({ accounts: 1 });
  const [message] = core.messages("", "a1:INBOX");
  const before = core.messages("", "a1:Projects").length;
  await openSection("Rules");
  await button("New rule").click();
  await page.getByPlaceholder("Rule name").fill("Filed");
  await choose(/^All accounts|All accounts$/, "Napat Wongsa");
  await choose(/From contains/, "Subject contains");
  await page.getByPlaceholder("text").fill(message!.subject);
  await choose(/Mark as read/, "Move to folder");
  await choose(/Choose a folder/, "Projects");
  await button("Save rule").click();
  await button("Run now on inbox").click();
  const told = await page.getByText(/^Rules applied to/).innerText();
  const filed = core.messages("", "a1:Projects").map(({ id }) => id);
  expect(filed).toContain(message!.id);
  expect(told).toBe(`Rules applied to ${filed.length - before} messages`);
});

test("a fourth quick reply is refused", async () => {
  await openPage({}, {}, ({ program: { store } }) => {
    for (const n of [1, 2, 3, 4]) store.templates.save({ ...TEMPLATE, id: `t${n}`, quick: n < 4 });
  });
  await openSection("Composing & sending");
  await button("Make this a quick reply").click();
  await page.getByText("Up to three quick replies are shown").waitFor();
});

test("a new template is saved once, however often Enter is pressed", async () => {
  await openPage();
  let save = () => {};
  core.answer("templates:save", () => new Promise((done) => (save = () => done(null))));
  await openSection("Composing & sending");
  await button("New template").click();
  await page.getByRole("textbox", { name: "Body" }).fill("Thank you");
  await page.getByPlaceholder("Template name").fill("Thanks");
  await page.keyboard.press("Enter");
  await page.keyboard.press("Enter");
  await expect.poll(() => asked("templates:save")).toHaveLength(1);
  save();
  await page.getByPlaceholder("Template name").waitFor({ state: "detached" });
  expect(await asked("templates:save")).toHaveLength(1);
});

test("a template's words are changed within its formatting, with a look at the mail in between", async () => {
  const html = (who: string) =>
    `<p>Dear <strong>${who}</strong>, here is <a href="https://x.example">our plan</a>.</p><ul><li><p>` +
    `<img src="data:image/gif;base64,R0lGODlhAQABAAAAACwAAAAAAQABAAA=" alt="dot"></p></li></ul>`;
  await openPage({}, {}, ({ program }) =>
    program.store.templates.save({ ...TEMPLATE, html: html("customer") }),
  );
  await openSection("Composing & sending");
  await button("Edit").click();
  await page.getByText("customer").dblclick();
  await page.keyboard.type("friend");
  await page
    .getByRole("button", { name: /^Inbox/ })
    .first()
    .click();
  await page.locator("[role=row]").first().waitFor();
  await button("Settings").click();
  await button("Save template").click();
  await expect.poll(() => core.program.store.templates.list()[0]!.html).toBe(html("friend"));
  await button("Edit").waitFor();
});
