import { expect, test } from "vitest";
import { aMailStore } from "../../../test/fixtures/mailStore";
import { anEnvelope } from "../../../test/fixtures/records";

/** Stores mail in the given order, and returns the conversations. Each mail is "id" or "id: references". */
function conversationsOf(...mails: string[]): string[] {
  const { db, folders } = aMailStore();
  const envelopes = mails.map((mail, uid) => {
    const [messageId = "", references = ""] = mail.split(": ");
    const ids = references.split(" ").filter((id) => id);
    return anEnvelope(folders.inbox, uid, { messageId, references: ids, threadId: ids[0] ?? messageId });
  });
  db.upsertMessages(envelopes);
  const stored = db.getMessages(envelopes.map(({ id }) => id));
  const names = new Set(stored.map(({ threadId }) => threadId));
  const membersOf = (name: string) => stored.filter(({ threadId }) => threadId === name);
  return [...names].map((name) =>
    membersOf(name)
      .map(({ messageId }) => messageId)
      .sort()
      .join(" "),
  );
}

test.each([
  ["the newest mail is stored first", ["d: c", "c: b", "b: a", "a"], ["a b c d"]],
  ["the oldest mail is stored first", ["a", "b: a", "c: b", "d: c"], ["a b c d"]],
  ["the first mail isn't stored", ["c: a b", "d: a"], ["c d"]],
  ["only the mail before its parent is stored", ["b: a", "d: x b c"], ["b d"]],
  ["the parent comes last", ["a", "c: b", "d: b c", "b: a"], ["a b c d"]],
  ["a copy of the parent comes later", ["c: b", "b: a", "b: a", "a"], ["a b b c"]],
  // Or anybody could take a conversation apart.
  ["another mail claims the Message-ID of the first", ["a", "b: a", "x", "a: x", "c: a"], ["a b c", "a x"]],
])("a reply is in the conversation of its parent when %s", (_, mails, conversations) => {
  expect(conversationsOf(...mails)).toEqual(conversations);
});

test("replies that an earlier version has left apart are gathered", () => {
  const { db, folders } = aMailStore();
  const stored = [
    ["a", "a"],
    ["b", "a"],
    ["c", "b"],
    ["d", "c"],
  ].map(([messageId, threadId], uid) => anEnvelope(folders.inbox, uid, { messageId, threadId }));
  db.upsertMessages(stored);
  expect(db.getThread("a")?.messageIds).toHaveLength(2);
  while (db.gatherStoredReplies(1));
  expect(db.getThread("a")?.messageIds).toHaveLength(4);
});
