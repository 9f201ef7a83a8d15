import type { Page } from "playwright-core";
import type { SecurityOutcome } from "../../src/common/records/security";
import { saveAttachment } from "../../src/engine/mail/attachmentFiles";
import type { PageCore } from "./pageCore";
import type { Shot } from "./picture";

/** Screenshots of transient states: dialogs, warnings, progress, and parts that only some mails have. */

const SMALL: [number, number] = [920, 600];

const press = (page: Page, name: RegExp) => page.getByRole("button", { name }).first().click();
const row = (page: Page, text: string) => page.locator("[role=row]").filter({ hasText: text }).first();
const openMail = (subject: string) => async (page: Page, core: PageCore) => {
  core.emit("notify:open", { messageId: core.messages(subject)[0]!.id });
  await page.waitForTimeout(700);
};
const keys =
  (...names: string[]) =>
  async (page: Page) => {
    for (const name of names) {
      await page.keyboard.press(name);
      await page.waitForTimeout(150);
    }
  };

const secured = (outcome: Partial<SecurityOutcome>) => (core: PageCore) => {
  const { store } = core.program;
  const [message] = core.messages("Floor plans");
  const signer = {
    email: "suda@riverside.example",
    name: "Suda Charoen",
    fingerprint: "9F3A 77C2 01BD 5E64 8A0C",
  };
  const security: SecurityOutcome = {
    kind: "smime",
    signature: "valid",
    signer,
    signedAt: message!.date,
    encrypted: false,
    decrypted: false,
    reason: null,
    ...outcome,
  };
  store.setBody({ ...store.getBody(message!.id)!, security });
};

const INVITATION = `BEGIN:VCALENDAR
VERSION:2.0
METHOD:REQUEST
BEGIN:VEVENT
UID:plans@riverside.example
DTSTART:20270107T030000Z
DTEND:20270107T040000Z
SUMMARY:Handover to the builders
LOCATION:Riverside Studio\\, 4th floor
DESCRIPTION:We look at the plans together.\\nPlease bring page 3.
ORGANIZER;CN=Suda Charoen:mailto:suda@riverside.example
ATTENDEE;CN=Napat Wongsa;PARTSTAT=NEEDS-ACTION:mailto:napat@example.com
ATTENDEE;CN=Jonas Berg;PARTSTAT=ACCEPTED:mailto:jonas@bergundsohn.example
ATTENDEE;CN=Aiko Tanaka;PARTSTAT=TENTATIVE:mailto:aiko.tanaka@hanabi.example
END:VEVENT
END:VCALENDAR`.replaceAll("\n", "\r\n");

async function invited(core: PageCore): Promise<void> {
  const { store, context } = core.program;
  const { id: messageId } = core.messages("Floor plans")[0]!;
  const file = { id: `${messageId}:i`, messageId, filename: "invite.ics", mimeType: "text/calendar" };
  const bytes = Buffer.from(INVITATION);
  const localPath = await saveAttachment(context, messageId, file.id, file.filename, bytes);
  store.upsertAttachments([
    { ...file, size: bytes.length, contentId: null, isInline: false, partRef: "9", localPath },
  ]);
}

const sorting = (screen: boolean) => (core: PageCore) =>
  core.answer("sorting:status", () => ({
    phase: "sorting",
    done: 3120,
    total: 8400,
    counts: {},
    screen,
    summary: null,
  }));

const troubled = async (page: Page, core: PageCore) => {
  const status = { syncing: false, pending: 2, lastSyncAt: null };
  const error = "535 5.7.8 Authentication failed";
  core.emit("sync:status", { accountId: "a1", status: { ...status, error, code: "auth" } });
  core.emit("sync:status", { accountId: "a2", status: { ...status, error: null } });
  await press(page, /^Napat Wongsa/);
  await page.getByRole("button", { name: /^Napat Wongsa/ }).evaluate((button) => button.scrollIntoView());
};

const inSettings = (button: RegExp) => async (page: Page) => {
  await press(page, /^(Settings|การตั้งค่า)$/);
  await page.waitForTimeout(200);
  await press(page, button);
};

const MOMENTS: Record<
  string,
  Pick<Shot, "act" | "section"> & { prepare?: (core: PageCore) => void | Promise<void> }
> = {
  risky: { act: openMail("Urgent") },
  pictures: { act: openMail("Three things") },
  code: { act: openMail("Your sign-in code") },
  signed: { prepare: secured({}), act: openMail("Floor plans") },
  forged: {
    prepare: secured({ kind: "pgp", signature: "invalid", reason: "The text was changed after signing." }),
    act: async (page, core) => {
      await openMail("Floor plans")(page, core);
      await press(page, /OpenPGP/);
    },
  },
  sealed: {
    prepare: secured({ signature: "none", encrypted: true, signer: null, reason: "No key for it." }),
    act: async (page, core) => {
      await openMail("Floor plans")(page, core);
      await press(page, /S\/MIME/);
    },
  },
  invitation: { prepare: invited, act: openMail("Floor plans") },
  viewer: {
    act: async (page, core) => {
      await openMail("Floor plans")(page, core);
      await page.locator("button:has(img[alt='kitchen.png'])").click();
    },
  },
  snooze: {
    act: async (page) => {
      await row(page, "Boat").click();
      await keys("b")(page);
    },
  },
  schedule: {
    act: async (page) => {
      await keys("c")(page);
      await press(page, /^(Schedule send|ตั้งเวลาส่ง)$/);
    },
  },
  edge: {
    act: async (page) => {
      const { width, height } = page.viewportSize()!;
      await page.mouse.click(width > 1000 ? 620 : width - 20, height - 20, { button: "right" });
    },
  },
  selection: { act: keys("Control+a") },
  labels: {
    act: async (page) => {
      await row(page, "Boat").click();
      await keys("l")(page);
    },
  },
  trash: { act: (page) => press(page, /^(Trash|ถังขยะ)$/) },
  forever: {
    act: async (page) => {
      await press(page, /^(Trash|ถังขยะ)$/);
      await page.waitForTimeout(300);
      await press(page, /Empty|ล้าง/);
    },
  },
  "no-matches": {
    act: async (page) => {
      await page.getByRole("textbox").first().fill("giraffe");
      await page.keyboard.press("Enter");
    },
  },
  troubled: { act: troubled },
  sorting: { prepare: sorting(true), act: (page) => page.waitForTimeout(2000) },
  "sorting-bar": { prepare: sorting(false), act: (page) => page.waitForTimeout(200) },
  ticks: {
    act: async (page) => {
      await press(page, /^(Read tracking|การติดตามการอ่าน)$/);
      await page.waitForTimeout(200);
      await press(page, /Floor plans/);
    },
  },
  sent: {
    act: async (page) => {
      await press(page, /^(Sent|ส่งแล้ว)$/);
      await page.waitForTimeout(300);
      await row(page, "Floor plans").click();
      await page.waitForTimeout(500);
    },
  },
  details: {
    act: async (page) => {
      await press(page, /^(Sent|ส่งแล้ว)$/);
      await page.waitForTimeout(300);
      await press(page, /^(Read|อ่านแล้ว) ·/);
    },
  },
  block: {
    act: async (page) => {
      await row(page, "Jonas").click({ button: "right" });
      await page.getByRole("menuitem", { name: /Block|บล็อก/ }).click();
    },
  },
  unsent: {
    act: async (_page, core) =>
      core.emit("send:failed", {
        draftId: "d",
        subject: "Offer for the summer house",
        error: "",
        code: "auth",
      }),
  },
  rule: { section: "rules", act: inSettings(/^(New rule|กฎใหม่)$/) },
  template: { section: "composing", act: inSettings(/^(New template|เทมเพลตใหม่)$/) },
};

export const MOMENT_SHOTS: Record<string, Shot> = Object.fromEntries(
  Object.entries(MOMENTS).flatMap(([name, moment]) =>
    [false, true].map((isOther): [string, Shot] => [
      `moment-${name}${isOther ? "-th-dark" : ""}`,
      { ...moment, ...(isOther && { size: SMALL, dark: true, options: { settings: { locale: "th" } } }) },
    ]),
  ),
);
