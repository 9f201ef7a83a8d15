import { expect, test } from "vitest";
import { saveAttachment } from "../../src/engine/mail/attachmentFiles";
import { core, given, openPage, page } from "./openPage";
import type { PageCore } from "./pageCore";

const ORGANIZER = "ORGANIZER;CN=Suda:mailto:suda@riverside.example";

const calendar = (method: string, ...lines: string[]) =>
  ["BEGIN:VCALENDAR", `METHOD:${method}`, "BEGIN:VEVENT", ...lines, "END:VEVENT", "END:VCALENDAR"].join(
    "\r\n",
  );

/** Replaces the attachments of the newest mail with that subject with calendar files. */
async function attach(core: PageCore, subject: string, files: Record<string, string>): Promise<void> {
  const { store, context } = core.program;
  const { id: messageId } = core.messages(subject)[0]!;
  const stored = Object.entries(files).map(async ([filename, text]) => {
    const file = { id: `${messageId}:${filename}`, messageId, filename, mimeType: "text/calendar" };
    const localPath = await saveAttachment(context, messageId, file.id, filename, Buffer.from(text));
    return { ...file, contentId: null, isInline: false, partRef: filename, localPath, size: text.length };
  });
  store.upsertAttachments(await Promise.all(stored));
}

const openMail = (subject: string) => core.emit("notify:open", { messageId: core.messages(subject)[0]!.id });
const button = (name: string) => page.getByRole("button", { name, exact: true });

test("replies go only to an organizer with an address; every calendar file can be opened", async () => {
  const proposal = ["SUMMARY:Later, please", "DTSTART:20270707T090000Z"];
  let attached: Promise<unknown> | undefined;
  await openPage({}, {}, (core) => {
    attached = Promise.all([
      attach(core, "Floor plans", {
        "invite.ics": calendar("COUNTER", ...proposal, "ORGANIZER:mailto:napat@example.com"),
      }),
      attach(core, "Three things", {
        "there.ics": calendar("REQUEST", "SUMMARY:Flight to Rome", "ORGANIZER:urn:uuid:12"),
        "home.ics": calendar("PUBLISH", "SUMMARY:Flight home"),
      }),
    ]);
  });
  await attached;
  openMail("Floor plans");
  await page.getByRole("heading", { name: "Later, please" }).waitFor();
  expect(await button("Accept").count()).toBe(0);
  openMail("Three things");
  for (const name of ["there.ics", "home.ics"]) await page.getByText(name).waitFor();
  expect(await button("Accept").count()).toBe(0);
});

test("a reply to one date of a series doesn't apply to the whole series", async () => {
  const lines = ["UID:series", ORGANIZER, "DTSTART:20270707T090000Z"];
  let attached: Promise<unknown> | undefined;
  await openPage({ accounts: 1 }, {}, (core) => {
    attached = Promise.all([
      attach(core, "Floor plans", {
        "invite.ics": calendar("REQUEST", ...lines, "SUMMARY:Once", "RECURRENCE-ID:20270706T090000Z"),
      }),
      attach(core, "Three things", {
        "invite.ics": calendar("REQUEST", ...lines, "SUMMARY:Always", "RRULE:FREQ=DAILY"),
      }),
    ]);
  });
  await attached;
  openMail("Floor plans");
  await button("Decline").click();
  await page.getByText(/^You declined on/).waitFor();
  openMail("Three things");
  await page.getByRole("heading", { name: "Always" }).waitFor();
  await button("Accept").click();
  await page.getByText(/^You accepted on/).waitFor();
  openMail("Floor plans");
  await page.getByText(/^You declined on/).waitFor();
});

test("the answer to a meeting isn't shown as given once the meeting has moved", async () => {
  const lines = ["UID:lunch", "SUMMARY:Lunch", ORGANIZER];
  let attached: Promise<unknown> | undefined;
  await openPage({ accounts: 1 }, {}, (core) => {
    attached = Promise.all([
      attach(core, "Floor plans", {
        "invite.ics": calendar("REQUEST", ...lines, "SEQUENCE:0", "DTSTART:20270707T090000Z"),
      }),
      attach(core, "Three things", {
        "invite.ics": calendar("REQUEST", ...lines, "SEQUENCE:1", "DTSTART:20270708T090000Z"),
      }),
    ]);
  });
  await attached;
  const accept = (isPressed: boolean) =>
    page.getByRole("button", { name: "Accept", exact: true, pressed: isPressed });
  openMail("Floor plans");
  await button("Accept").click();
  await accept(true).waitFor();
  openMail("Three things");
  await page.getByText(/^You accepted on .+ please respond again/).waitFor();
  await accept(false).waitFor();
});

test("a reply replaces one that hasn't left, and undoing it shows the previous one that has", async () => {
  const lines = ["UID:lunch", "SUMMARY:Lunch", ORGANIZER, "DTSTART:20270707T090000Z"];
  let attached: Promise<unknown> | undefined;
  await openPage({ accounts: 1 }, {}, (core) => {
    const { email } = core.program.store.listAccounts()[0]!;
    lines.push(`ATTENDEE;PARTSTAT=NEEDS-ACTION;CN=Myself:mailto:${email}`);
    attached = attach(core, "Floor plans", { "invite.ics": calendar("REQUEST", ...lines) });
  });
  await attached;
  openMail("Floor plans");
  await button("Tentative").click();
  await page.getByText(/^You tentatively accepted on/).waitFor();
  await button("Accept").click();
  await page.getByText(/^You accepted on/).waitFor();
  await page.locator('[data-tip$="· Accepted"]', { hasText: "Myself" }).waitFor();
  await button("Accept").click();
  const { context, engine, store } = core.program;
  const [accepted, ...others] = store.listDrafts();
  expect(others).toEqual([]);
  context.notifyServices("onSent", accepted!.accountId, {
    messageId: "",
    draftId: accepted!.id,
    recipients: [],
  });
  store.deleteDraft(accepted!.id);

  await button("Decline").click();
  await page.getByText(/^You declined on/).waitFor();
  const [declined] = store.listDrafts();
  expect(engine.compose.cancelSend(declined!.id)).toBe(true);
  await page.getByText(/^You accepted on/).waitFor();
  expect(await given("calendar:respond")).toMatchObject(
    ["TENTATIVE", "ACCEPTED", "DECLINED"].map((partstat) => ({ partstat })),
  );
});
