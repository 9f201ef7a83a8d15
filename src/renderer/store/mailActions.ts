import { draftIdFromMessageId } from "../../common/draftCopies";
import { isBin } from "../../common/records/accounts";
import type { InboxCategory } from "../../common/records/categories";
import type { MessageSummary } from "../../common/records/messages";
import type { FlagPatch } from "../../common/records/requests";
import { formatNumber } from "../format/numbers";
import { t } from "../i18n/t";
import { wholeSelection } from "./bulk";
import { alwaysFile } from "./movedMail";
import { LONG_UNDO_MS, newestUndo, SHORT_UNDO_MS } from "./notices";
import { rowChanges } from "./rowChanges";
import type { GetStore, SetStore } from "./store";
import { categoriesForTab, commonSender, tabKey, tabScope } from "./tabs";
import { findFolder, messageRole, viewRole } from "./views";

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
  moveTo(folderId: string, ids?: string[]): Promise<void>;
  moveToTab(category: InboxCategory, ids?: string[]): Promise<void>;
  setLabel(labelId: string, on: boolean, ids?: string[]): Promise<void>;
  /** Because a message was opened: not an action to be undone. */
  markRead(ids: string[]): Promise<void>;
}

const REMOVES: readonly MailAction[] = ["archive", "trash", "spam", "deleteForever", "inbox", "notSpam"];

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
  const { changeRows, removeRows, removeAndOpenNext, setFlags: showFlags, settle } = rowChanges(set, get);
  const targets = (ids?: string[]) => ids ?? get().currentIds();

  /** Everything in the view is selected: then a job in the core acts on it. */
  const isWhole = (ids: string[]) => wholeSelection(get(), ids);

  async function actOnWhole(action: MailAction, ids: string[]): Promise<void> {
    const { view, folders, scopeAll } = get();
    const forever = action === "deleteForever" || (action === "trash" && isBin(viewRole(view, folders)));
    if (!forever) return get().runBulk({ kind: action });
    set({ foreverFor: { mode: "selectAll", count: scopeAll?.total ?? ids.length }, menu: null });
  }

  /** Those of the messages that lie in Trash or Spam. */
  function binnedAmong(ids: string[]): ReadonlySet<string> {
    const chosen = new Set(ids);
    const { messages, folders } = get();
    const binned = messages.filter((row) => chosen.has(row.id) && isBin(messageRole(row, folders)));
    return new Set(binned.map((row) => row.id));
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
    const binned = binnedAmong(ids);
    const others = ids.filter((id) => !binned.has(id));
    closeDeletedDrafts(others);
    if (others.length > 0) await change("trash", others);
    if (binned.size > 0) await deleteForever([...binned]);
  }

  async function change(action: MailAction, ids: string[]): Promise<void> {
    if (REMOVES.includes(action)) removeAndOpenNext(ids);
    if (FLAGS[action]) showFlags(ids, FLAGS[action]);
    if (!(await settle(REQUESTS[action](ids)))) return;
    const n = ids.length;
    const done = t(`undo.${action}`);
    const label = n > 1 ? t("undo.count", { label: done, n: formatNumber(n) }) : done;
    set({ undo: newestUndo(get, label, SHORT_UNDO_MS) });
  }

  return {
    async act(action, ids) {
      const chosen = targets(ids);
      if (chosen.length === 0) return;
      if (isWhole(chosen)) return actOnWhole(action, chosen);
      if (action === "deleteForever") return deleteForever(chosen);
      return action === "trash" ? trash(chosen) : change(action, chosen);
    },

    async moveTo(folderId, ids) {
      const chosen = targets(ids);
      if (chosen.length === 0) return;
      if (isWhole(chosen)) return get().runBulk({ kind: "move", folderId });
      const { messages, folders } = get();
      const owner = findFolder(folders, folderId)?.accountId;
      const isForeign = (row: MessageSummary) => owner !== undefined && row.accountId !== owner;
      const foreign = new Set(messages.filter(isForeign).map((row) => row.id));
      const moving = chosen.filter((id) => !foreign.has(id));
      if (moving.length === 0) return;
      removeRows(moving, null);
      if (await settle(mail.messages.move(moving, folderId))) {
        set({ undo: newestUndo(get, t("undo.moved"), SHORT_UNDO_MS) });
      }
    },

    async moveToTab(category, ids) {
      const chosen = targets(ids);
      if (chosen.length === 0) return;
      if (isWhole(chosen)) return get().runBulk({ kind: "tab", category });
      const { messages, activeId, kept, view, folders, inboxTab, settings } = get();
      const moved = new Set(chosen);
      const rows = messages.filter((row) => moved.has(row.id));
      if (kept && moved.has(kept.id)) set({ kept: null });
      if (tabScope(view, folders) && !categoriesForTab(inboxTab, settings).includes(category)) {
        removeRows(chosen, activeId !== null && moved.has(activeId) ? null : activeId);
      }
      if (!(await settle(mail.categories.move(chosen, category)))) return;
      const n = chosen.length;
      const tab = t(tabKey(category));
      const sender = commonSender(rows);
      const always = sender ? [alwaysFile(sender, category, t("tabs.always", { sender }), get)] : [];
      const label = n > 1 ? t("tabs.movedMany", { n: formatNumber(n), tab }) : t("tabs.movedOne", { tab });
      set({ undo: newestUndo(get, label, LONG_UNDO_MS, always) });
      await get().loadMessages();
    },

    async setLabel(labelId, on, ids) {
      const chosen = targets(ids);
      if (chosen.length === 0) return;
      if (isWhole(chosen)) return get().runBulk({ kind: "label", labelId, on });
      const change = on ? mail.labels.apply(chosen, [labelId], []) : mail.labels.apply(chosen, [], [labelId]);
      if (!(await settle(change))) return;
      get().dropNewestUndo();
      changeRows(chosen, (row) => {
        const others = row.labels.filter((id) => id !== labelId);
        return { ...row, labels: on ? [...others, labelId] : others };
      });
      const name = get().labels.find((label) => label.id === labelId)?.name ?? "";
      get().showToast(t(on ? "labels.applied" : "labels.removed", { name }));
      if (!on && get().view.kind === "label") await get().loadMessages();
    },

    async markRead(ids) {
      if (ids.length === 0) return;
      showFlags(ids, { seen: true });
      await mail.messages.setFlags(ids, { seen: true }, { undoable: false });
    },
  };
}
