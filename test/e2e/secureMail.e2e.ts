import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { alterLetter, sealedMail } from "../../src/core/secure/testing/alterLetter";
import { Partners } from "../../src/core/secure/testing/partners";
import { accountOn } from "../runProgram";
import { type MailUser, mailServers } from "../servers/mailServers";
import { appendMessage, readMailbox } from "../servers/readMailbox";
import { button, program, startProgram, userData } from "./program";

/** Ann writes with this program, Ben with openssl and gpg. */

const servers = mailServers();
const ben = new Partners();
let annsMail: MailUser;
let bensMail: MailUser;

beforeAll(async () => {
  [annsMail, bensMail] = [servers.addUser(), servers.addUser()];
  await startProgram();
  await program.ask("accounts", "add", accountOn(servers, annsMail, "Ann Lee"));
  await program.ask("settings", "set", { undoSendSeconds: 0 });
  await exchangeKeys();
  await program.page.reload();
});
afterAll(() => void ben.close());

async function exchangeKeys(): Promise<void> {
  ben.certificate("ca", { subject: "/CN=Mail Authority", extensions: ["basicConstraints=critical,CA:TRUE"] });
  for (const [name, { email }] of [
    ["ann", annsMail],
    ["ben", bensMail],
  ] as const) {
    const subject = `/CN=${name}/emailAddress=${email}`;
    ben.certificate(name, { subject, extensions: ["extendedKeyUsage=emailProtection"], issuer: "ca" });
  }
  const file = ["-certfile", "ca.pem", "-passout", "pass:secret", "-out", "ann.p12"];
  ben.openssl("pkcs12", "-export", "-in", "ann.pem", "-inkey", "ann.key", ...file);
  const identityEmail = annsMail.email;
  await program.ask("security", "smimeImport", {
    identityEmail,
    path: ben.path("ann.p12"),
    password: "secret",
  });

  ben.gpg("--quick-gen-key", `Ben <${bensMail.email}>`, "rsa2048", "sign,encr", "never");
  const armored = ben.gpg("--export", "--armor").toString();
  await program.ask("security", "pgpImport", { armored });
  const key = await program.ask("security", "pgpGenerate", {
    identityEmail,
    name: "Ann",
    passphrase: "sesame",
  });
  ben.write("ann.asc", key.publicArmored);
  ben.gpg("--import", "ann.asc");
}

/** A text with an attachment. */
const letter = (text: string) =>
  [
    "Content-Type: multipart/mixed; boundary=letter",
    "",
    "--letter",
    "Content-Type: text/plain; charset=utf-8",
    "",
    text,
    "--letter",
    "Content-Type: text/plain; name=plan.txt",
    "Content-Disposition: attachment; filename=plan.txt",
    "",
    "the plan itself",
    "--letter--",
    "",
  ].join("\r\n");

const headers = (subject: string) =>
  [
    `From: Ben <${bensMail.email}>`,
    `To: ${annsMail.email}`,
    `Subject: ${subject}`,
    "MIME-Version: 1.0",
    "",
  ].join("\r\n");

function writeWithOpenssl(): string {
  ben.write("letter", letter("Meet me at the old mill"));
  ben.openssl("cms", "-sign", "-in", "letter", "-signer", "ben.pem", "-inkey", "ben.key", "-out", "signed");
  const sealed = ben.openssl("cms", "-encrypt", "-aes256", "-in", "signed", "-recip", "ann.pem");
  return headers("By S/MIME") + sealed.toString().replace(/^MIME-Version.*\n/, "");
}

function writeWithGpg(): string {
  ben.write("letter", letter("Come by the back door"));
  const sealed = ben.gpg("--armor", "-u", "ben", "-r", annsMail.email, "-o", "-", "-se", "letter").toString();
  return [
    `${headers("By OpenPGP")}Content-Type: multipart/encrypted; protocol="application/pgp-encrypted"; boundary=pgp`,
    "",
    "--pgp",
    "Content-Type: application/pgp-encrypted",
    "",
    "Version: 1",
    "--pgp",
    "Content-Type: application/octet-stream",
    "",
    sealed,
    "--pgp--",
    "",
  ].join("\r\n");
}

test.each([
  { subject: "By S/MIME", write: writeWithOpenssl, text: "Meet me at the old mill" },
  { subject: "By OpenPGP", write: writeWithGpg, text: "Come by the back door" },
])("a signed and encrypted letter opens: $subject", async ({ subject, write, text }) => {
  const { page } = program;
  await servers.deliver(annsMail, write());
  await page.getByRole("row", { name: subject }).click();
  await page.getByRole("button", { name: /Encrypted · Signed and verified · .*Details/ }).waitFor();
  await page.frameLocator("article iframe").getByText(text).waitFor();
  await page.getByText("plan.txt").waitFor();
});

test("an unknown signature is checked again once its key is available", async () => {
  const { page } = program;
  ben.gpg("--quick-gen-key", "Carol <carol@example.test>", "ed25519", "sign", "never");
  const content = "Content-Type: text/plain\r\n\r\nIt was me";
  ben.write("content", content);
  const signature = ben.gpg("--armor", "-u", "carol", "-o", "-", "--detach-sign", "content").toString();
  const type = 'Content-Type: multipart/signed; protocol="application/pgp-signature"; boundary=s';
  const signed = [
    "--s",
    content,
    "--s",
    "Content-Type: application/pgp-signature",
    "",
    signature,
    "--s--",
    "",
  ];
  const head = `From: Carol <carol@example.test>\r\nTo: ${annsMail.email}\r\nSubject: Confession\r\n`;
  await servers.deliver(annsMail, [`${head}${type}`, "", ...signed].join("\r\n"));
  await page.getByRole("row", { name: "Confession" }).click();
  await page.getByRole("button", { name: /Signed by an unknown signer · could not be checked/ }).click();
  const armored = ben.gpg("--export", "--armor", "carol").toString();
  await program.ask("security", "pgpImport", { armored });
  await button("Try again").click();
  await page.getByRole("button", { name: /Signed and verified · Carol/ }).waitFor();
});

test("a reply to an encrypted letter is encrypted too, unless the user switches that off", async () => {
  const { page } = program;
  await page.getByRole("row", { name: "By OpenPGP" }).click();
  await page.frameLocator("article iframe").getByText("Come by the back door").waitFor();
  await page.keyboard.press("r");
  const encrypt = page.getByLabel("Encrypt", { exact: true });
  await expect.poll(() => encrypt.isChecked()).toBe(true);
  const to = page.getByRole("combobox", { name: "To", exact: true });
  await to.fill("stranger@example.net");
  await to.press(",");
  await page.getByRole("button", { name: "Find key" }).waitFor();
  expect(await encrypt.isChecked()).toBe(true);
  await encrypt.uncheck();
  await button("Close (saves draft)").click();
  await page.locator(".tiptap").waitFor({ state: "detached" });
});

test("attachments of encrypted mail are stored encrypted and without their names", async () => {
  const folder = join(userData, "data", "attachments");
  const files = readdirSync(folder, { recursive: true, encoding: "utf8" }).filter((name) =>
    name.includes("/"),
  );
  expect(files).toHaveLength(2);
  for (const name of files) {
    expect(name).not.toContain("plan");
    expect(readFileSync(join(folder, name)).subarray(0, 8).toString()).toBe("ZM47ATT1");
  }
});

function readWithOpenssl(mail: string): string {
  ben.write("mail", Buffer.from(mail, "latin1"));
  ben.openssl("cms", "-decrypt", "-in", "mail", "-recip", "ben.pem", "-inkey", "ben.key", "-out", "signed");
  return ben.openssl("cms", "-verify", "-in", "signed", "-CAfile", "ca.pem", "-purpose", "any").toString();
}

function readWithGpg(mail: string): string {
  ben.write("mail", /-----BEGIN PGP MESSAGE-----.*-----END PGP MESSAGE-----/s.exec(mail)![0]);
  const text = ben.gpg("--status-file", ben.path("status"), "--decrypt", "mail").toString();
  expect(ben.read("status").toString()).toContain("GOODSIG");
  return text;
}

test.each([
  { method: "S/MIME", read: readWithOpenssl },
  { method: "OpenPGP", read: readWithGpg },
])("a letter written with $method opens in other programs", async ({ method, read }) => {
  const { page } = program;
  const subject = `Written with ${method}`;
  await button("Compose").click();
  await page.getByRole("combobox", { name: "To", exact: true }).fill(bensMail.email);
  await page.getByRole("textbox", { name: "Subject" }).fill(subject);
  await page.getByLabel("S/MIME / OpenPGP").selectOption(method);
  await page.getByLabel("Sign", { exact: true }).check();
  await page.getByLabel("Encrypt", { exact: true }).check();
  await page.locator(".tiptap").click();
  await page.keyboard.type("Burn this letter");
  await page.keyboard.press("Control+Enter");

  const arrived = async () => {
    const mails = await readMailbox(servers, bensMail, "INBOX");
    return mails.find(({ raw }) => raw.includes(subject))!.raw;
  };
  const mail = await vi.waitFor(arrived, { timeout: 90_000, interval: 300 });
  expect(mail).not.toContain("Burn this letter");
  expect(read(mail)).toContain("Burn this letter");
});

/** Stores a mail from Ben byte for byte, which delivery wouldn't, and opens it. */
async function receive(subject: string, rest: string) {
  await appendMessage(servers, annsMail, "INBOX", headers(subject) + rest);
  const find = async () => (await program.ask("messages", "list", {})).find((row) => row.subject === subject);
  const { id } = await vi.waitUntil(find, { timeout: 90_000, interval: 100 });
  return { id, ...(await program.ask("messages", "body", id)) };
}

function multipart(type: string, boundary: string, parts: string[]): string {
  const body = parts.map((part) => `--${boundary}\r\n${part}\r\n`).join("");
  return `Content-Type: ${type}; boundary=${boundary}\r\n\r\n${body}--${boundary}--\r\n`;
}

function encryptTo(reader: string, text: string): string {
  ben.write("text", text);
  return ben.gpg("--armor", "-r", reader, "-o", "-", "-e", "text").toString();
}

/** A text that Ben signed, followed by a part that somebody else added. */
function signedWithAddition(): string {
  const content = "Content-Type: text/plain\r\n\r\nReally mine";
  ben.write("content", content);
  const signature = ben.gpg("--armor", "-u", "ben", "-o", "-", "--detach-sign", "content");
  const type = 'multipart/signed; protocol="application/pgp-signature"';
  return multipart(type, "s", [
    content,
    `Content-Type: application/pgp-signature\r\n\r\n${signature}`,
    "\r\nPay me",
  ]);
}

test.each([
  { where: "alone", before: "", after: "\r\n", isQuoted: true },
  { where: "below a question", before: `Free on Monday?${"\r\n".repeat(150)}`, after: "", isQuoted: false },
  { where: "below empty lines", before: "\r\n".repeat(150), after: "", isQuoted: false },
  { where: "above a question", before: "", after: "Free on Monday?", isQuoted: false },
])(
  "an inline block is quoted only as the whole message: $where",
  async ({ where, before, after, isQuoted }) => {
    const { id, body } = await receive(
      `Block ${where}`,
      `\r\n${before}${encryptTo(annsMail.email, "Captured")}${after}`,
    );
    expect(body?.text).toContain("Captured");
    for (const mode of ["reply", "forward"] as const) {
      const { html } = await program.ask("compose", "quoteFor", id, mode);
      expect(html.includes("Captured")).toBe(isQuoted);
      expect(html).toContain((before + after).trim());
    }
  },
);

test("a captured letter that somebody changed shows its text, and nothing else", async () => {
  const { page } = program;
  const start = "Content-Type: text/html; charset=utf-8\r\n\r\n<p>";
  ben.write("letter", `${start}Dear Ann, the secret word is Captured, as ever.</p>`);
  const options = ["-binary", "-outform", "DER", "-aes256", "-recip", "ann.pem"];
  const insert = ["<b>Free today?<a", ' x="', '" href="//e.x/?q'];
  const altered = alterLetter(ben.openssl("cms", "-encrypt", "-in", "letter", ...options), {
    start,
    keptBlocks: 3,
    insert,
  });
  const { id, body } = await receive("Changed", sealedMail("", altered));
  expect(body).toMatchObject({ text: null, html: null });
  for (const mode of ["reply", "forward"] as const) {
    const draft = await program.ask("compose", "quoteFor", id, mode);
    expect(JSON.stringify(draft)).not.toContain("Captured");
  }
  await page.getByRole("row", { name: "Changed" }).click();
  await page.getByText("Someone may have changed this message").waitFor();
  const frame = page.frameLocator("article iframe");
  await frame.getByText("Captured").waitFor();
  expect(await frame.locator("a, img").count()).toBe(0);
});

test("a wrapper that is shown because its content can't be parsed is not called verified", async () => {
  // Unwrapping turns each bare CR into a line break, which exceeds the parser's limit.
  const padding = `X: a${"\rX:a".repeat(200)}\r\n`.repeat(90);
  const { body } = await receive("Padded", padding + signedWithAddition());
  expect(body).toMatchObject({ text: expect.stringContaining("Pay me"), security: { signature: "invalid" } });
});

test("a message that is decrypted later keeps no file of its wrapper", async () => {
  ben.gpg("--quick-gen-key", "Former <former@example.test>", "future-default", "default", "never");
  const type = 'multipart/encrypted; protocol="application/pgp-encrypted"';
  const parts = [
    "\r\nVersion: 1",
    `Content-Type: application/octet-stream\r\n\r\n${encryptTo("former", signedWithAddition())}`,
    "Content-Type: application/pdf\r\n\r\nAdded",
  ];
  const { id, attachments } = await receive("Read later", multipart(type, "e", parts));
  expect(attachments).toHaveLength(2);
  const armored = ben.gpg("--export-secret-keys", "--armor", "former").toString();
  await program.ask("security", "pgpImport", { armored });
  await program.ask("security", "reprocess", id);
  expect(await program.ask("messages", "body", id)).toMatchObject({
    body: { text: "Really mine", security: { signature: "valid" } },
    attachments: [],
  });
});

test.each(["fail", "none"])(
  "an Autocrypt key is kept unless the sender check fails: dmarc=%s",
  async (dmarc) => {
    const name = `Key-${dmarc}`;
    ben.gpg("--quick-gen-key", `${name} <${bensMail.email}>`, "future-default", "default", "never");
    const autocrypt = `Autocrypt: addr=${bensMail.email}; keydata=${ben.gpg("--export", name).toString("base64")}`;
    await receive(name, `Authentication-Results: mx; dmarc=${dmarc}\r\n${autocrypt}\r\n\r\nHello`);
    const { keys } = (await program.ask("security", "snapshot")).pgp;
    expect(keys.find((key) => key.name.startsWith(name))?.trust).toBe(
      dmarc === "fail" ? undefined : "unverified",
    );
  },
);

test("a start is locked until the PIN is typed, and five wrong ones end in a pause", async () => {
  await program.ask("security", "setPin", { pin: "2580" });
  const { appLock } = await program.ask("settings", "get");
  await program.ask("settings", "set", { appLock: { ...appLock, enabled: true } });
  await program.stop();
  await startProgram();

  const { page } = program;
  const field = page.getByPlaceholder("PIN");
  await page.getByText("Nuvelo Mail is locked").waitFor();
  await expect(program.ask("messages", "list", {})).rejects.toThrow("locked");
  await field.fill("2580");
  await field.press("Enter");
  await page.getByRole("row", { name: "Key-none" }).click();

  await program.ask("security", "lock");
  await expect(button("Compose").click({ timeout: 500 })).rejects.toThrow("Timeout");
  // The browser under the window must neither search nor print the mail behind the lock.
  const key = '{ key: "f", ctrlKey: true, bubbles: true, cancelable: true }';
  const search = `document.activeElement.dispatchEvent(new KeyboardEvent("keydown", ${key}))`;
  expect(await page.evaluate(search)).toBe(false);
  for (let guesses = 0; guesses < 5; guesses++) {
    await field.fill("0000");
    await button("Unlock").click();
    const refusal = guesses < 4 ? "Wrong PIN." : /Too many attempts — try again in \d+ s\./;
    await page.getByText(refusal).last().waitFor();
  }
  expect(await field.isDisabled()).toBe(true);
  expect(await program.ask("security", "unlockPin", "2580")).toBe(false);
});
