import { type CategoryCounts, INBOX_CATEGORIES } from "../../src/common/records/categories";
import type { MessageQuery, MessageSummary } from "../../src/common/records/messages";
import type { Answers, FakeCore } from "./fakeCore";
import type { HeldMail } from "./heldMail";

/** What is asked about messages, and what is done to them one by one. */
export function mailAnswers({ box }: FakeCore, mail: HeldMail) {
  return {
    messages: {
      list: (query: MessageQuery) => mail.list(query),
      get: (id: string) => mail.find([id])[0] ?? null,
      body: (id: string) => ({
        body: box.bodies.get(id) ?? null,
        attachments: box.attachments.get(id) ?? [],
      }),
      thread: (threadId: string) => {
        const messages = box.messages
          .filter((row) => row.threadId === threadId)
          .sort((a, b) => (a.date < b.date ? -1 : 1));
        const last = messages.at(-1);
        if (!last) return { thread: null, messages };
        return {
          messages,
          thread: {
            id: threadId,
            accountId: last.accountId,
            subject: last.subject,
            messageIds: messages.map((row) => row.id),
            lastDate: last.date,
            unread: messages.some((row) => !row.flags.seen),
            flagged: messages.some((row) => row.flags.flagged),
            participants: messages.flatMap((row) => row.from ?? []),
          },
        };
      },
      search: (query: string) => mail.search(query),
      loadOlder: () => ({ pulled: 0, exhausted: true }),
      undoAuto: () => true,
      setFlags: (ids: string[], patch: Partial<MessageSummary["flags"]>, options?: { undoable?: boolean }) =>
        mail.change(ids, (row) => void Object.assign(row.flags, patch), options?.undoable !== false),
      archive: (ids: string[]) => mail.toRole(ids, "archive"),
      trash: (ids: string[]) => mail.toRole(ids, "trash"),
      spam: (ids: string[]) => mail.toRole(ids, "spam"),
      toInbox: (ids: string[]) => mail.toRole(ids, "inbox"),
      notSpam: (ids: string[]) => mail.toRole(ids, "inbox"),
      move: (ids: string[], folderId: string) => {
        if (!mail.folderOf(folderId)) throw new Error("Folder not found");
        mail.change(ids, (row) => void Object.assign(row, { folderId }));
      },
      deleteForever: (ids: string[]) =>
        mail.change(ids, (row) => void Object.assign(row.flags, { deleted: true }), false),
      undo: () => mail.undo(),
    },
    snooze: {
      set: (ids: string[], until: string) => mail.change(ids, (row) => void (row.snoozedUntil = until)),
      cancel: (ids: string[]) => mail.change(ids, (row) => void (row.snoozedUntil = null), false),
    },
    categories: {
      counts: () => {
        const counts = Object.fromEntries(INBOX_CATEGORIES.map((name) => [name, 0])) as CategoryCounts;
        for (const row of mail.matching({ role: "inbox" })) if (!row.flags.seen) counts[row.category]++;
        return counts;
      },
      move: (ids: string[], category: MessageSummary["category"]) =>
        mail.change(ids, (row) => void (row.category = category)),
      always: () => 0,
      pending: () => 0,
      overrides: () => [],
    },
    tracking: {
      list: () => box.tracked,
      forMessage: (id: string) => {
        const messageId = mail.find([id])[0]?.messageId;
        return box.tracked.find((tracked) => tracked.messageId === messageId) ?? null;
      },
    },
    blocking: {
      preview: (senders: { email: string; name: string }[]) => ({
        senders,
        existing: 3,
        domain: senders.length === 1 ? { domain: senders[0]!.email.split("@")[1]!, existing: 5 } : null,
        alreadyBlocked: [],
      }),
      block: (request: { senders: { email: string; name: string }[] }) => ({
        blocked: request.senders.map(({ email }) => email),
        names: request.senders.map(({ name, email }) => name || email),
        moved: 3,
      }),
      list: () => ({ entries: [], accounts: [] }),
    },
  } satisfies Answers;
}
