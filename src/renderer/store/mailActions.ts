import { draftIdFromMessageId } from "../../common/draftCopies";
import type { FolderRole } from "../../common/records/accounts";
import type { BlockSender } from "../../common/records/blocking";
import type { InboxCategory } from "../../common/records/categories";
import type { Draft } from "../../common/records/drafts";
import type { MessageSummary } from "../../common/records/messages";
import type { FlagPatch } from "../../common/records/requests";
import { wakeTime } from "../format/dates";
import { fmt } from "../format/numbers";
import { t } from "../i18n/t";
import { bridgeMessage } from "./bridgeError";
import { wholeSelection } from "./bulk";
import { forgetRemoved, markRemoved } from "./loading";
import { alwaysFile } from "./movedMail";
import type { GetStore, SetStore } from "./store";
import { categoriesForTab, commonSender, tabKey, tabScope } from "./tabs";
import { LONG_UNDO_MS, newestUndo, SHORT_UNDO_MS } from "./undo";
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
  snooze(until: string, ids?: string[]): Promise<void>;
  unsnooze(ids?: string[]): Promise<void>;
  markRead(ids: string[]): Promise<void>;
  /** Fails with the reason when the message can't be sent; the compose window then stays open. */
  sendDraft(draft: Draft): Promise<void>;
  openBlock(ids?: string[]): void;
  undoLast(): Promise<void>;
  /** To be called by whatever changes mail without a notice of its own: an older Undo would take back that change. */
  dropNewestUndo(): void;
}

const REMOVES: readonly MailAction[] = ["archive", "trash", "spam", "deleteForever", "inbox", "notSpam"];

const FLAGS: Partial<Record<MailAction, FlagPatch>> = {
  read: { seen: true },
  unread: { seen: false },
  star: { flagged: true },
  unstar: { flagged: false },
};

const REQUESTS: Record<MailAction, (ids: string[]) => Promise<void>> = {
  archive: (ids) => mail.messages.archive(ids),
  trash: (ids) => mail.messages.trash(ids),
  spam: (ids) => mail.messages.spam(ids),
  inbox: (ids) => mail.messages.toInbox(ids),
  notSpam: (ids) => mail.messages.notSpam(ids),
  read: (ids) => mail.messages.setFlags(ids, FLAGS.read!),
  unread: (ids) => mail.messages.setFlags(ids, FLAGS.unread!),
  star: (ids) => mail.messages.setFlags(ids, FLAGS.star!),
  unstar: (ids) => mail.messages.setFlags(ids, FLAGS.unstar!),
  deleteForever: (ids) => mail.messages.deleteForever(ids),
};

/** What deleting means in a folder. */
function deletePlan(role: FolderRole | null | undefined): "forever" | "trash" {
  return role === "trash" || role === "spam" ? "forever" : "trash";
}

/** The message that takes the pane when rows leave the list. */
function nextOpen(
  messages: MessageSummary[],
  activeId: string | null,
  leaving: ReadonlySet<string>,
): string | null {
  const stays = (row: MessageSummary) => !leaving.has(row.id);
  const at = messages.findIndex((row) => row.id === activeId);
  const next = messages.slice(at + 1).find(stays) ?? messages.slice(0, Math.max(0, at)).findLast(stays);
  return next?.id ?? null;
}

export function mailActions(set: SetStore, get: GetStore): MailActions {
  const targets = (ids?: string[]) => ids ?? get().currentIds();

  function removeRows(ids: string[], activeId: string | null): void {
    const leaving = new Set(ids);
    const { messages, kept } = get();
    set({
      messages: messages.filter((row) => !leaving.has(row.id)),
      activeId,
      selectedIds: [],
      ...(kept && leaving.has(kept.id) ? { kept: null } : {}),
    });
    markRemoved(ids);
  }

  function showFlags(ids: string[], patch: FlagPatch | undefined): void {
    if (!patch) return;
    const changed = new Set(ids);
    const flag = (row: MessageSummary) => ({ ...row, flags: { ...row.flags, ...patch } });
    set({ messages: get().messages.map((row) => (changed.has(row.id) ? flag(row) : row)) });
  }

  /** Runs a request whose effect is on screen already; when it fails the list tells the truth again. */
  async function ask(request: Promise<unknown>, explain = (reason: string) => reason): Promise<boolean> {
    try {
      await request;
      return true;
    } catch (error) {
      get().showToast(explain(bridgeMessage(error)));
      forgetRemoved();
      await get().loadMessages();
      return false;
    }
  }

  /** Everything in the view is selected: then a job in the core acts on it. */
  const isWhole = (ids: string[]) => wholeSelection(get(), ids);

  function confirmDeletingAll(ids: string[]): void {
    set({ foreverFor: { mode: "selectAll", count: get().scopeAll?.total ?? ids.length }, menu: null });
  }

  /** Mail that already lies in Trash or Spam is deleted for good; the rest goes to Trash. */
  async function splitTrash(ids: string[], forever: ReadonlySet<string>): Promise<void> {
    const others = ids.filter((id) => !forever.has(id));
    if (others.length > 0) await get().act("trash", others);
    await get().act("deleteForever", [...forever]);
  }

  /** Those of the messages that lie in Trash or Spam. */
  function binnedAmong(ids: string[]): ReadonlySet<string> {
    const chosen = new Set(ids);
    const { messages, folders } = get();
    const binned = messages.filter(
      (row) => chosen.has(row.id) && deletePlan(messageRole(row, folders)) === "forever",
    );
    return new Set(binned.map((row) => row.id));
  }

  function closeDeletedDrafts(ids: string[]): void {
    const deleted = new Set(ids);
    for (const row of get().messages) {
      const draftId = deleted.has(row.id) && draftIdFromMessageId(row.messageId);
      if (draftId) get().closeCompose(draftId);
    }
  }

  return {
    async act(action, ids) {
      const chosen = targets(ids);
      if (chosen.length === 0) return;
      const { view, folders } = get();
      if (isWhole(chosen)) {
        const forever = action === "trash" && deletePlan(viewRole(view, folders)) === "forever";
        if (forever || action === "deleteForever") return confirmDeletingAll(chosen);
        return get().runBulk({ kind: action });
      }
      if (action === "trash") {
        const binned = binnedAmong(chosen);
        if (binned.size > 0) return splitTrash(chosen, binned);
      }
      if (action === "trash" || action === "deleteForever") closeDeletedDrafts(chosen);
      if (REMOVES.includes(action)) {
        removeRows(chosen, nextOpen(get().messages, get().activeId, new Set(chosen)));
      }
      showFlags(chosen, FLAGS[action]);
      const n = chosen.length;
      if (action === "deleteForever") {
        const done = await ask(REQUESTS.deleteForever(chosen), (error) => t("forever.failed", { error }));
        if (done) get().showToast(n > 1 ? t("forever.doneMany", { n: fmt(n) }) : t("forever.done"));
        return;
      }
      if (!(await ask(REQUESTS[action](chosen)))) return;
      const label = t(`undo.${action}`);
      set({ undo: newestUndo(get, n > 1 ? t("undo.count", { label, n: fmt(n) }) : label, SHORT_UNDO_MS) });
    },

    async moveTo(folderId, ids) {
      const chosen = targets(ids);
      if (chosen.length === 0) return;
      if (isWhole(chosen)) return get().runBulk({ kind: "move", folderId });
      const owner = findFolder(get().folders, folderId)?.accountId;
      const foreign = new Set(
        get()
          .messages.filter((row) => owner && row.accountId !== owner)
          .map((row) => row.id),
      );
      const moving = chosen.filter((id) => !foreign.has(id));
      if (moving.length === 0) return;
      removeRows(moving, null);
      if (await ask(mail.messages.move(moving, folderId))) {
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
      if (!(await ask(mail.categories.move(chosen, category)))) return;
      const n = chosen.length;
      const tab = t(tabKey(category));
      const sender = commonSender(rows);
      const always = sender ? alwaysFile(sender, category, t("tabs.always", { sender }), get) : undefined;
      const label = n > 1 ? t("tabs.movedMany", { n: fmt(n), tab }) : t("tabs.movedOne", { tab });
      set({ undo: newestUndo(get, label, LONG_UNDO_MS, always) });
      await get().loadMessages();
    },

    async setLabel(labelId, on, ids) {
      const chosen = targets(ids);
      if (chosen.length === 0) return;
      if (isWhole(chosen)) return get().runBulk({ kind: "label", labelId, on });
      const change = on ? mail.labels.apply(chosen, [labelId], []) : mail.labels.apply(chosen, [], [labelId]);
      if (!(await ask(change))) return;
      get().dropNewestUndo();
      const relabel = (row: MessageSummary) => {
        const others = row.labels.filter((id) => id !== labelId);
        return { ...row, labels: on ? [...others, labelId] : others };
      };
      const labelled = new Set(chosen);
      set({ messages: get().messages.map((row) => (labelled.has(row.id) ? relabel(row) : row)) });
      const name = get().labels.find((label) => label.id === labelId)?.name ?? "";
      get().showToast(t(on ? "labels.applied" : "labels.removed", { name }));
      if (!on && get().view.kind === "label") await get().loadMessages();
    },

    async snooze(until, ids) {
      const chosen = ids ?? get().snoozeFor ?? get().currentIds();
      set({ snoozeFor: null });
      if (chosen.length === 0) return;
      const snoozedView = get().view.kind === "snoozed";
      if (!snoozedView) removeRows(chosen, nextOpen(get().messages, get().activeId, new Set(chosen)));
      if (!(await ask(mail.snooze.set(chosen, until)))) return;
      set({ undo: newestUndo(get, t("undo.snoozedUntil", { when: wakeTime(until) }), SHORT_UNDO_MS) });
      if (snoozedView) await get().loadMessages();
    },

    async unsnooze(ids) {
      const chosen = targets(ids);
      if (chosen.length === 0) return;
      if (get().view.kind === "snoozed") removeRows(chosen, null);
      if (!(await ask(mail.snooze.cancel(chosen)))) return;
      const n = chosen.length;
      get().showToast(n > 1 ? t("toast.unsnoozedMany", { n }) : t("toast.unsnoozedOne"));
    },

    async markRead(ids) {
      if (ids.length === 0) return;
      showFlags(ids, FLAGS.read);
      await mail.messages.setFlags(ids, { seen: true }, { undoable: false });
    },

    async sendDraft(draft) {
      if (get().features.plugins) {
        const verdict = await mail.plugins.beforeSend(draft);
        if (!verdict.allow) {
          throw new Error(t("plugins.vetoed", { name: verdict.pluginName, reason: verdict.reason }));
        }
      }
      const { undoUntil } = await mail.compose.send(draft);
      get().closeCompose(draft.id);
      const label = t(draft.sendAt ? "undo.scheduled" : "undo.sending");
      if (!undoUntil) {
        // What leaves at once is told by the core, perhaps before its answer comes.
        if (draft.sendAt) get().showToast(label);
        return;
      }
      set({
        undo: {
          label,
          until: Date.parse(undoUntil),
          async onUndo() {
            const saved =
              (await mail.compose.cancelSend(draft.id)) && (await mail.compose.getDraft(draft.id));
            if (saved) get().openCompose(saved);
          },
        },
      });
    },

    openBlock(ids) {
      const chosen = new Set(targets(ids));
      const taken = new Set(
        get().accounts.flatMap((account) =>
          [account.email, ...account.identities.map((identity) => identity.email)].map((email) =>
            email.toLowerCase(),
          ),
        ),
      );
      const senders: BlockSender[] = [];
      for (const { id, from } of get().messages) {
        const address = from?.email.trim().toLowerCase();
        if (!from || !address || !chosen.has(id) || taken.has(address)) continue;
        taken.add(address);
        senders.push({ email: from.email, name: from.name });
      }
      if (senders.length > 0) set({ blockFor: senders, menu: null });
    },

    async undoLast() {
      const { undo } = get();
      if (!undo) return;
      set({ undo: null });
      await undo.onUndo();
    },

    dropNewestUndo() {
      if (get().undo?.takesNewest) set({ undo: null });
    },
  };
}
