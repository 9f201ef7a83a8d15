import { readFileSync } from "node:fs";
import { join } from "node:path";
import { type ParsedMail, simpleParser } from "mailparser";
import { expect, onTestFinished, test, vi } from "vitest";
import { SIGNATURE_DESIGNS, type SignatureDetails } from "../../src/common/records/accounts";
import { openBrowser } from "../page/browser";
import { accountOn } from "../runProgram";
import { mailServers } from "../servers/mailServers";
import { readMailbox } from "../servers/readMailbox";
import { button, editor, program, startProgram } from "./program";

/** Designed signatures as a recipient sees them on a phone, and the saving of their last edits. */

const NAMES = {
  classic: "Classic",
  modern: "Modern",
  compact: "Compact",
  photo: "Photo card",
  bold: "Bold",
  minimal: "Minimal",
};
const PHONE_PX = 390;
const ICON = readFileSync(join(import.meta.dirname, "..", "..", "resources", "icon.png"), "base64");
const picture = (width: number, height: number) => ({
  dataUrl: `data:image/png;base64,${ICON}`,
  width,
  height,
  naturalWidth: 2 * width,
  naturalHeight: 2 * height,
  alt: "",
});
const DETAILS: SignatureDetails = {
  fullName: "Maximiliane Wongsathornrattanakul",
  jobTitle: "Landscape architect",
  department: "Gardens and parks",
  company: "Riverside Studio for Architecture",
  phone: "+66 2 123 4567",
  mobile: "+66 81 234 5678",
  email: "maximiliane.wongsathornrattanakul@riverside-studio.example",
  website: "www.riverside-studio.example/gardens",
  address: "12 Charoen Krung Road, Bang Rak, Bangkok 10500",
  disclaimer: "This message is for the person it is addressed to.",
  social: { linkedin: "mali", x: "@mali", facebook: "", instagram: "", whatsapp: "" },
  accent: "#17548e",
  logo: picture(180, 60),
  photo: picture(80, 80),
};

test("each design arrives with its pictures, and fits a phone", async () => {
  const servers = mailServers();
  const [ann, ben] = [servers.addUser(), servers.addUser()];
  await startProgram();
  await program.ask("accounts", "add", accountOn(servers, ann, "Ann Lee"));
  await program.ask("settings", "set", { undoSendSeconds: 0 });
  await program.page.reload();
  const [account] = await program.ask("accounts", "list");
  const [identity] = account!.identities;
  const designed = {
    signatureMode: "designer",
    signatureDetails: DETAILS,
    signatureDesign: "modern",
  } as const;
  await program.ask("accounts", "update", account!.id, { identities: [{ ...identity!, ...designed }] });
  const { page } = program;
  for (const design of [...SIGNATURE_DESIGNS].reverse()) {
    await button("Settings").click();
    await button("Signatures").click();
    await page.getByRole("radio", { name: NAMES[design], exact: true }).click();
    const now = async () => (await program.ask("accounts", "list"))[0]!.identities[0];
    await expect.poll(now).toMatchObject({ signatureDesign: design });
    await button("Compose").click();
    await page.getByRole("combobox", { name: "To", exact: true }).fill(ben.email);
    await page.getByRole("textbox", { name: "Subject" }).fill(design);
    await editor().locator("p").first().click();
    await page.keyboard.type("Dear Ben, here are the plans.");
    await page.keyboard.press("Control+Enter");
    await editor().waitFor({ state: "detached" });
  }
  const raw = await vi.waitFor(
    async () => {
      const mails = await readMailbox(servers, ben, "INBOX");
      expect(mails).toHaveLength(SIGNATURE_DESIGNS.length);
      return mails.map((mail) => mail.raw);
    },
    { timeout: 60_000, interval: 500 },
  );
  const arrived: ParsedMail[] = await Promise.all(raw.map((one) => simpleParser(Buffer.from(one, "latin1"))));
  if (process.env.KEEP) {
    const { writeFileSync } = await import("node:fs");
    for (const { subject, html } of arrived)
      writeFileSync(`${process.env.KEEP}/${subject}.html`, String(html));
  }
  const browser = await openBrowser();
  onTestFinished(() => browser.close());
  const phone = await browser.newPage({ viewport: { width: PHONE_PX, height: 800 } });
  for (const { subject, html } of arrived) {
    await phone.setContent(String(html));
    const shown = await phone.evaluate(`({
      width: document.documentElement.scrollWidth,
      pictures: [...document.images].filter((image) => image.naturalWidth > 0).length,
    })`);
    const pictures = { photo: 2, compact: 0, minimal: 0 }[subject!] ?? 1;
    expect({ subject, shown }).toEqual({ subject, shown: { width: PHONE_PX, pictures } });
  }
});

test("the last edits in the settings survive a quit", async () => {
  await button("Settings").click();
  await button("Signatures").click();
  await program.page.getByLabel("Job title / position").fill("Gardener");
  await program.stop();
  await startProgram();
  await button("Settings").click();
  await button("Accounts").click();
  await program.page.getByRole("textbox", { name: "Sender name" }).last().fill("Annabel");
  await program.stop();
  await startProgram();
  const [account] = await program.ask("accounts", "list");
  expect(account!.identities[0]).toMatchObject({
    name: "Annabel",
    signatureDetails: { jobTitle: "Gardener" },
  });
});
