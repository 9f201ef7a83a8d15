import { draftIdFromMessageId } from "../../common/draftMessageIds";
import { type FolderRole, isBin } from "../../common/records/accounts";
import type { FlagPatch } from "../../common/records/requests";
import { formatNumber } from "../format/numbers";
import { t } from "../i18n/t";
import { wholeSelection } from "./bulk";
import { newestUndo, SHORT_UNDO_MS } from "./notices";
import { rowChanges } from "./rowChanges";
import type { GetStore, SetStore } from "./store";
import { messageRole, viewRole } from "./views";

type MailAction =
  | "archive"
  | "trash"
  | "spam"
  | "inbox"
  | "notSpam"
  | "read"
  | "unread"
  | "star"
  | "unstar"
  | "deleteForever";

/** Actions on mail. Without ids they work on the selection, else on the open message. */
export interface MailActions {
  act(action: MailAction, ids?: string[]): Promise<void>;
  /** Because a message was opened: not an action to be undone. */
  markRead(ids: string[]): Promise<void>;
}

const REMOVES: readonly MailAction[] = ["archive", "trash", "spam", "deleteForever", "inbox", "notSpam"];

/** Where mail goes by an action. */
const PLACES: Partial<Record<MailAction, FolderRole>> = {
  archive: "archive",
  spam: "spam",
  inbox: "inbox",
  notSpam: "inbox",
};

const FLAGS: Partial<Record<MailAction, FlagPatch>> = {
  read: { seen: true },
  unread: { seen: false },
  star: { flagged: true },
  unstar: { flagged: false },
};

const setFlags = (action: MailAction) => (ids: string[]) => mail.messages.setFlags(ids, FLAGS[action]!);

const REQUESTS: Record<MailAction, (ids: string[]) => Promise<void>> = {
  archive: (ids) => mail.messages.archive(ids),
  trash: (ids) => mail.messages.trash(ids),
  spam: (ids) => mail.messages.spam(ids),
  inbox: (ids) => mail.messages.toInbox(ids),
  notSpam: (ids) => mail.messages.notSpam(ids),
  read: setFlags("read"),
  unread: setFlags("unread"),
  star: setFlags("star"),
  unstar: setFlags("unstar"),
  deleteForever: (ids) => mail.messages.deleteForever(ids),
};

export function mailActions(set: SetStore, get: GetStore): MailActions {
  const { removeAndOpenNext, setFlags: showFlags, settle } = rowChanges(set, get);

  /** Everything in the view is selected, also what is not loaded: a job in the core acts on it. */
  async function actOnWhole(action: MailAction, ids: string[]): Promise<void> {
    const { view, folders, scopeAll } = get();
    const forever = action === "deleteForever" || (action === "trash" && isBin(viewRole(view, folders)));
    if (!forever) return get().runBulk({ kind: action });
    set({ foreverFor: { mode: "selectAll", count: scopeAll?.total ?? ids.length }, menu: null });
  }

  /** What lies where an action would put it stays as it is. Without an archive, all mail is the archive. */
  function liesThere(action: MailAction, role: FolderRole, accountId: string): boolean {
    const hasArchive = get().folders[accountId]?.some((folder) => folder.role === "archive");
    return role === (action === "archive" && !hasArchive ? "all" : PLACES[action]);
  }

  /** Those of the messages that lie in a folder of such a role. */
  function idsIn(
    ids: string[],
    isSuch: (role: FolderRole, accountId: string) => boolean,
  ): ReadonlySet<string> {
    const chosen = new Set(ids);
    const { messages, folders } = get();
    const found = messages.filter((row) => {
      const role = chosen.has(row.id) && messageRole(row, folders);
      return role && isSuch(role, row.accountId);
    });
    return new Set(found.map((row) => row.id));
  }

  function closeDeletedDrafts(ids: string[]): void {
    const deleted = new Set(ids);
    for (const row of get().messages) {
      const draftId = deleted.has(row.id) && draftIdFromMessageId(row.messageId);
      if (draftId) get().closeCompose(draftId);
    }
  }

  async function deleteForever(ids: string[]): Promise<void> {
    const n = ids.length;
    closeDeletedDrafts(ids);
    removeAndOpenNext(ids);
    const done = await settle(REQUESTS.deleteForever(ids), (error) => t("forever.failed", { error }));
    if (done) get().showToast(n > 1 ? t("forever.doneMany", { n: formatNumber(n) }) : t("forever.done"));
  }

  /** Deleting what lies in Trash or Spam already deletes it for good. */
  async function trash(ids: string[]): Promise<void> {
    const binned = idsIn(ids, isBin);
    const others = ids.filter((id) => !binned.has(id));
    closeDeletedDrafts(others);
    if (others.length > 0) await change("trash", others);
    if (binned.size > 0) await deleteForever([...binned]);
  }

  async function change(action: MailAction, chosen: string[]): Promise<void> {
    const there = idsIn(chosen, (role, accountId) => liesThere(action, role, accountId));
    const ids = chosen.filter((id) => !there.has(id));
    if (ids.length === 0) return;
    if (REMOVES.includes(action)) removeAndOpenNext(ids, { isFiled: !["trash", "spam"].includes(action) });
    if (FLAGS[action]) showFlags(ids, FLAGS[action]);
    if (!(await settle(REQUESTS[action](ids)))) return;
    const n = ids.length;
    const done = t(`undo.${action}`);
    const label = n > 1 ? t("undo.count", { label: done, n: formatNumber(n) }) : done;
    set({ undo: newestUndo(get, label, SHORT_UNDO_MS) });
  }

  return {
    async act(action, ids) {
      const chosen = ids ?? get().currentIds();
      if (chosen.length === 0) return;
      if (wholeSelection(get(), chosen)) return actOnWhole(action, chosen);
      if (action === "deleteForever") return deleteForever(chosen);
      return action === "trash" ? trash(chosen) : change(action, chosen);
    },

    async markRead(ids) {
      if (ids.length === 0) return;
      showFlags(ids, { seen: true });
      // Nobody asked for it, so nobody is told when it fails; the list just has to say how things are.
      await mail.messages
        .setFlags(ids, { seen: true }, { undoable: false })
        .catch(() => get().loadMessages());
    },
  };
}
