import { existsSync } from "node:fs";
import { afterEach, expect, test, vi } from "vitest";
import { TestEngine } from "../../test/fixtures/engine";
import { aFolder, anAccount, anEnvelope } from "../../test/fixtures/records";
import type { Draft } from "../common/records/drafts";
import { DAY_MS } from "../common/time";
import { newId } from "../core/ids";
import { whenBackgroundIdle } from "./context";
import { saveAttachment } from "./mail/attachmentFiles";

const program = new TestEngine();
const { store, context } = program;
const { compose, messages } = program.engine;

afterEach(async () => {
  vi.useRealTimers();
  await program.close();
});

const letterWithFile = async (changes: Partial<Draft> = {}): Promise<Draft> => {
  const file = await compose.saveFile("offer.txt", "text/plain", Buffer.from("900"));
  return { ...compose.newDraft("me"), attachments: [file], ...changes };
};
const hasFile = ({ attachments }: Draft) => existsSync(attachments[0]!.path!);
const waitTwoDays = async () => {
  vi.advanceTimersByTime(2 * DAY_MS);
  await whenBackgroundIdle(5000);
};

test("once a day, the files that no mail and no letter needs any more are deleted", async () => {
  vi.useFakeTimers({ toFake: ["Date", "setInterval", "clearInterval"] });
  program.engine.startAll();
  store.upsertAccount(anAccount("me"));
  const inbox = aFolder("me", "inbox");
  store.upsertFolders([inbox]);
  const [message, deletedMessage] = [newId(), newId()];
  store.upsertMessages([anEnvelope(inbox, 1, { id: message })]);
  const [invoice, deletedInvoice] = await Promise.all(
    [message, deletedMessage].map((id) =>
      saveAttachment(context, id, "a", "invoice.pdf", Buffer.from("900")),
    ),
  );

  const sent = await compose.saveDraft(await letterWithFile());
  store.deleteDraft(sent.id);
  const scheduled = await compose.saveDraft(await letterWithFile({ sendAt: "2999-01-01T00:00:00.000Z" }));
  const discarded = await compose.saveDraft(await letterWithFile());
  await compose.deleteDraft(discarded.id);
  // A letter that was opened and never changed isn't stored.
  const unchanged = await letterWithFile();
  await compose.setOpenDrafts([unchanged.id]);

  await waitTwoDays();
  expect([invoice, deletedInvoice].map((path) => existsSync(path!))).toEqual([true, false]);
  expect(hasFile(unchanged)).toBe(true);

  await compose.setOpenDrafts([]);
  await waitTwoDays();
  expect([sent, scheduled, discarded, unchanged].map(hasFile)).toEqual([false, true, true, false]);
  await messages.undo();
  expect(await compose.getDraft(discarded.id)).toMatchObject({ attachments: discarded.attachments });
});
