import type { MessageQuery, MessageSummary } from "../../src/common/records/messages";
import type { FakeCore } from "./fakeCore";

/** Lists, searches and changes the made-up mailbox as the core would. */
export class HeldMail {
  private readonly undos: (() => void)[] = [];

  constructor(private readonly core: FakeCore) {
    this.countFolders();
  }

  private get box() {
    return this.core.box;
  }

  find(ids: string[]): MessageSummary[] {
    return this.box.messages.filter((row) => ids.includes(row.id));
  }

  folderOf(id: string) {
    return this.box.folders.find((folder) => folder.id === id);
  }

  private countFolders(): void {
    for (const folder of this.box.folders) {
      const rows = this.box.messages.filter((row) => row.folderId === folder.id && !row.flags.deleted);
      folder.totalCount = rows.length;
      folder.unreadCount = rows.filter((row) => !row.flags.seen && !row.snoozedUntil).length;
    }
    for (const label of this.box.labels) {
      const rows = this.box.messages.filter((row) => row.labels.includes(label.id));
      label.count = rows.length;
      label.unread = rows.filter((row) => !row.flags.seen).length;
    }
  }

  /** Changes rows, remembers the way back and tells the page. */
  change(ids: string[], edit: (row: MessageSummary) => void, undoable = true): void {
    const rows = this.find(ids);
    const before = structuredClone(rows);
    for (const row of rows) edit(row);
    this.announce(rows);
    if (!undoable) return;
    this.undos.push(() => {
      rows.forEach((row, i) => void Object.assign(row, before[i]));
      this.announce(rows);
    });
  }

  private announce(rows: MessageSummary[]): void {
    this.countFolders();
    for (const folderId of new Set(rows.map((row) => row.folderId))) {
      const accountId = this.folderOf(folderId)!.accountId;
      this.core.emit("messages:changed", { accountId, folderId });
    }
  }

  toRole(ids: string[], role: string): void {
    this.change(ids, (row) => {
      const target = this.box.folders.find((f) => f.accountId === row.accountId && f.role === role);
      if (!target) throw new Error(`This account has no ${role} folder`);
      row.folderId = target.id;
    });
  }

  matching(query: MessageQuery): MessageSummary[] {
    return this.box.messages
      .filter((row) => {
        const folder = this.folderOf(row.folderId)!;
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

  list(query: MessageQuery): MessageSummary[] {
    const rows = this.matching(query);
    const start = query.beforeId ? rows.findIndex((row) => row.id === query.beforeId) + 1 : 0;
    return rows.slice(start, start + (query.limit ?? 100));
  }

  search(query: string): MessageSummary[] {
    const words = query.toLowerCase().split(/\s+/);
    return this.box.messages
      .filter((row) => {
        const text = `${row.subject} ${row.from?.name} ${row.from?.email} ${row.snippet}`.toLowerCase();
        return words.every((word) => text.includes(word));
      })
      .slice(0, 100);
  }

  undo(): boolean {
    const undo = this.undos.pop();
    undo?.();
    return undo !== undefined;
  }
}
