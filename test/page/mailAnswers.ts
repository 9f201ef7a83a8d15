import type { BulkProgress, BulkScope } from "../../src/common/records/bulk";
import { type CategoryCounts, INBOX_CATEGORIES } from "../../src/common/records/categories";
import type { MessageQuery, MessageSummary } from "../../src/common/records/messages";
import type { Answers, FakeCore } from "./fakeCore";

/** Lists, searches and changes the made-up mailbox as the core would. */
export function mailAnswers(core: FakeCore) {
  const { box } = core;
  const undos: (() => void)[] = [];
  const counted = new Map<string, BulkScope>();

  function find(ids: string[]): MessageSummary[] {
    return box.messages.filter((row) => ids.includes(row.id));
  }

  function folderOf(id: string) {
    return box.folders.find((folder) => folder.id === id);
  }

  function countFolders(): void {
    for (const folder of box.folders) {
      const rows = box.messages.filter((row) => row.folderId === folder.id && !row.flags.deleted);
      folder.totalCount = rows.length;
      folder.unreadCount = rows.filter((row) => !row.flags.seen && !row.snoozedUntil).length;
    }
    for (const label of box.labels) {
      const rows = box.messages.filter((row) => row.labels.includes(label.id));
      label.count = rows.length;
      label.unread = rows.filter((row) => !row.flags.seen).length;
    }
  }

  /** Changes rows, remembers the way back and tells the page. */
  function change(ids: string[], edit: (row: MessageSummary) => void, undoable = true): void {
    const rows = find(ids);
    const before = structuredClone(rows);
    for (const row of rows) edit(row);
    announce(rows);
    if (!undoable) return;
    undos.push(() => {
      rows.forEach((row, i) => void Object.assign(row, before[i]));
      announce(rows);
    });
  }

  function announce(rows: MessageSummary[]): void {
    countFolders();
    for (const folderId of new Set(rows.map((row) => row.folderId))) {
      const accountId = folderOf(folderId)!.accountId;
      core.emit("messages:changed", { accountId, folderId });
    }
  }

  function toRole(ids: string[], role: string): void {
    change(ids, (row) => {
      const target = box.folders.find((f) => f.accountId === row.accountId && f.role === role);
      if (!target) throw new Error(`This account has no ${role} folder`);
      row.folderId = target.id;
    });
  }

  function matching(query: MessageQuery): MessageSummary[] {
    return box.messages
      .filter((row) => {
        const folder = folderOf(row.folderId)!;
        return (
          !row.flags.deleted &&
          (query.folderId ? row.folderId === query.folderId : !query.role || folder.role === query.role) &&
          (!query.labelId || row.labels.includes(query.labelId)) &&
          (!query.categories || query.categories.includes(row.category)) &&
          (!query.label || row.aiLabel === query.label) &&
          (query.snoozedOnly === true) === (row.snoozedUntil !== null)
        );
      })
      .sort((a, b) => (a.date < b.date ? 1 : -1));
  }

  function list(query: MessageQuery): MessageSummary[] {
    const rows = matching(query);
    const start = query.beforeId ? rows.findIndex((row) => row.id === query.beforeId) + 1 : 0;
    return rows.slice(start, start + (query.limit ?? 100));
  }

  function search(query: string): MessageSummary[] {
    const words = query.toLowerCase().split(/\s+/);
    return box.messages
      .filter((row) => {
        const text = `${row.subject} ${row.from?.name} ${row.from?.email} ${row.snippet}`.toLowerCase();
        return words.every((word) => text.includes(word));
      })
      .slice(0, 100);
  }

  function scopeRows(scope: BulkScope): MessageSummary[] {
    if (scope.kind === "search") return search(scope.query);
    if (scope.kind === "label") return matching({ labelId: scope.labelId });
    const categories = scope.categories ? { categories: scope.categories } : {};
    return matching(
      scope.kind === "role"
        ? { role: scope.role, ...categories }
        : { folderId: scope.folderId, ...categories },
    );
  }

  countFolders();
  return {
    messages: {
      list: (query: MessageQuery) => list(query),
      get: (id: string) => find([id])[0] ?? null,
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
      search: (query: string) => search(query),
      loadOlder: () => ({ pulled: 0, exhausted: true }),
      undoAuto: () => true,
      setFlags: (ids: string[], patch: Partial<MessageSummary["flags"]>, options?: { undoable?: boolean }) =>
        change(ids, (row) => void Object.assign(row.flags, patch), options?.undoable !== false),
      archive: (ids: string[]) => toRole(ids, "archive"),
      trash: (ids: string[]) => toRole(ids, "trash"),
      spam: (ids: string[]) => toRole(ids, "spam"),
      toInbox: (ids: string[]) => toRole(ids, "inbox"),
      notSpam: (ids: string[]) => toRole(ids, "inbox"),
      move: (ids: string[], folderId: string) => {
        if (!folderOf(folderId)) throw new Error("Folder not found");
        change(ids, (row) => void Object.assign(row, { folderId }));
      },
      deleteForever: (ids: string[]) =>
        change(ids, (row) => void Object.assign(row.flags, { deleted: true }), false),
      undo: () => {
        const undo = undos.pop();
        undo?.();
        return undo !== undefined;
      },
    },
    snooze: {
      set: (ids: string[], until: string) => change(ids, (row) => void (row.snoozedUntil = until)),
      cancel: (ids: string[]) => change(ids, (row) => void (row.snoozedUntil = null), false),
    },
    labels: {
      list: () => box.labels,
      create: (name: string, color = "#3F86C4") => {
        if (!name.trim()) throw new Error("label-name-empty");
        if (box.labels.some((label) => label.name.toLowerCase() === name.toLowerCase())) {
          throw new Error("label-exists");
        }
        const createdAt = new Date().toISOString();
        const label = { id: `l${core.nextId()}new`, name, color, position: box.labels.length, createdAt };
        box.labels.push(label);
        core.emit("labels:changed", {});
        return label;
      },
      update: (id: string, patch: object) => {
        const label = box.labels.find((candidate) => candidate.id === id)!;
        Object.assign(label, patch);
        core.emit("labels:changed", {});
        return label;
      },
      delete: (id: string) => {
        box.labels = box.labels.filter((label) => label.id !== id);
        core.emit("labels:changed", {});
      },
      apply: (ids: string[], add: string[], remove: string[]) => {
        change(ids, (row) => {
          row.labels = [...new Set([...row.labels, ...add])].filter((id) => !remove.includes(id));
        });
        core.emit("labels:changed", {});
      },
    },
    categories: {
      counts: () => {
        const counts = Object.fromEntries(INBOX_CATEGORIES.map((name) => [name, 0])) as CategoryCounts;
        for (const row of matching({ role: "inbox" })) if (!row.flags.seen) counts[row.category]++;
        return counts;
      },
      move: (ids: string[], category: MessageSummary["category"]) =>
        change(ids, (row) => void (row.category = category)),
      always: () => 0,
      pending: () => 0,
      overrides: () => [],
    },
    tracking: {
      list: () => box.tracked,
      forMessage: (id: string) => {
        const messageId = find([id])[0]?.messageId;
        return box.tracked.find((tracked) => tracked.messageId === messageId) ?? null;
      },
    },
    bulk: {
      count: (scope: BulkScope) => {
        const token = `scope${core.nextId()}`;
        counted.set(token, scope);
        const total = scopeRows(scope).length;
        return { token, total, local: total, serverOnly: 0 };
      },
      run: (token: string, op: BulkProgress["op"]) => {
        const scope = counted.get(token);
        if (!scope) throw new Error("bulk: the selection is out of date — select again");
        const rows = scopeRows(scope);
        const ids = rows.map((row) => row.id);
        const jobId = `job${core.nextId()}`;
        const report = { jobId, op, total: rows.length, done: rows.length, failed: 0 };
        setTimeout(() => {
          if (op.kind === "archive" || op.kind === "trash") toRole(ids, op.kind);
          if (op.kind === "read") change(ids, (row) => void (row.flags.seen = true));
          if (op.kind === "deleteForever") change(ids, (row) => void (row.flags.deleted = true), false);
          core.emit("bulk:progress", { ...report, phase: "done" });
        }, 50);
        return { jobId, total: rows.length };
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
