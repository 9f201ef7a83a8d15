import type { MessageSummary } from "../../common/records/messages";
import { wakeTime } from "../format/dates";
import { t } from "../i18n/t";
import { createUndoNotice, SHORT_UNDO_MS } from "./notices";
import { optimisticChanges } from "./optimisticChanges";
import type { GetStore, SetStore } from "./store";
import { findFolder, folderLabel } from "./views";

export interface SnoozeActions {
  snooze(until: string, ids: string[]): Promise<void>;
  /** Without ids, works on the selection, or else on the open message. */
  unsnooze(ids?: string[]): Promise<void>;
}

/** Reports that snoozed mail is back. It returns to its original folder, which need not be an inbox. */
export function showWokenNotice(messages: readonly MessageSummary[], inboxText: string, get: GetStore): void {
  const { folders, showToast, setView } = get();
  const places = messages.map(({ folderId }) => findFolder(folders, folderId));
  const otherFolder = places.find((folder) => folder && folder.role !== "inbox");
  if (!otherFolder) {
    showToast(inboxText);
    return;
  }
  const { accountId, id: folderId } = otherFolder;
  const n = messages.length;
  showToast(n === 1 ? t("notify.snoozeBack") : t("toast.snoozedBack", { n }), {
    label: t("moved.openFolder", { folder: folderLabel(otherFolder) }),
    run: () => setView({ kind: "folder", accountId, folderId }),
  });
}

export function snoozeActions(set: SetStore, get: GetStore): SnoozeActions {
  const { removeAndClose, removeAndOpenNext, commitOrReload } = optimisticChanges(set, get);
  const showsSnoozed = () => get().view.kind === "snoozed";

  return {
    async snooze(until, ids) {
      const stays = showsSnoozed();
      if (!stays) removeAndOpenNext(ids);
      if (!(await commitOrReload(mail.snooze.set(ids, until)))) return;
      set({ undo: createUndoNotice(get, t("undo.snoozedUntil", { when: wakeTime(until) }), SHORT_UNDO_MS) });
      if (stays) await get().loadMessages();
    },

    async unsnooze(ids = get().currentIds()) {
      if (ids.length === 0) return;
      const woken = get().messages.filter((row) => ids.includes(row.id));
      if (showsSnoozed()) removeAndClose(ids);
      if (!(await commitOrReload(mail.snooze.cancel(ids)))) return;
      const n = ids.length;
      showWokenNotice(woken, n > 1 ? t("toast.unsnoozedMany", { n }) : t("toast.unsnoozedOne"), get);
    },
  };
}
