import { expect, test } from "vitest";
import { aMailStore } from "../../../test/fixtures/mailStore";
import { anEnvelope } from "../../../test/fixtures/records";

test("mail is found by its Message-ID and conversation, however long ago it came and whatever happened to it", () => {
  const { db, folders } = aMailStore();
  const count = 6000;
  const thread = (uid: number) => `t${uid >> 1}`;
  const envelopes = Array.from({ length: count }, (_, uid) =>
    anEnvelope(folders.inbox, uid, { threadId: thread(uid) }),
  );
  for (let at = 0; at < count; at += 500) db.upsertMessages(envelopes.slice(at, at + 500));
  const tables = ["message_identifiers", "new_message_identifiers"];
  const sizes = () =>
    tables.map((table) => Number(db.db.prepare(`SELECT COUNT(*) FROM ${table}`).pluck().get()));
  expect(sizes().every((size) => size > 0)).toBe(true);

  const found = () => envelopes.filter(({ id, messageId }) => db.findByMessageId(messageId ?? "")?.id === id);
  expect(found()).toHaveLength(count);
  expect(db.getThread(thread(8))?.messageIds).toEqual([envelopes[8]?.id, envelopes[9]?.id]);

  db.joinConversation(envelopes[20]!, ["8@example.net"]);
  db.upsertMessages([{ ...anEnvelope(folders.inbox, 21), messageId: "other", threadId: thread(8) }]);
  expect(db.getThread(thread(8))?.messageIds).toEqual([8, 9, 20, 21].map((uid) => envelopes[uid]?.id));
  expect(db.getThread(thread(20))).toBeNull();
  expect(db.findByMessageId("21@example.net")).toBeNull();
  expect(db.findByMessageId("other")?.id).toBe(envelopes[21]?.id);

  db.upsertMessages([envelopes[20]!]);
  db.deleteMessages(envelopes.filter((_, uid) => uid !== 20 && uid !== 21).map(({ id }) => id));
  // Old identifiers stay in the index until then, but match nothing.
  expect(sizes().reduce((sum, size) => sum + size)).toBeLessThan(10);
});
