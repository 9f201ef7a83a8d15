import type { ReportContext } from "../../common/records/reports";
import { explainError, isLockedError } from "./explainError";
import type { NoticeAction, UndoNotice } from "./state";
import type { GetStore, SetStore } from "./store";

const NOTICE_MS = 4000;
/** For a notice with a button, of a problem, or with much to read. */
const LONG_NOTICE_MS = 8000;
const LONG_TEXT = 100;
export const SHORT_UNDO_MS = 8000;
export const LONG_UNDO_MS = 10_000;

/** What the user is told at the lower edge of the window, and the way back from the last change. */
export interface NoticeActions {
  showToast(text: string, action?: NoticeAction | null, report?: ReportContext | null): void;
  /** Says why something did not work. The lock screen speaks for itself. */
  tellFailure(error: unknown): void;
  undoLast(): Promise<void>;
  /** To be called by whatever changes mail without a notice of its own: an older Undo would take back that change. */
  dropNewestUndo(): void;
}

/** A notice whose Undo takes back the newest change that the core remembers. */
export function newestUndo(
  get: GetStore,
  label: string,
  lasts: number,
  actions: NoticeAction[] = [],
): UndoNotice {
  return {
    label,
    actions,
    until: Date.now() + lasts,
    takesNewest: true,
    async onUndo() {
      await mail.messages.undo();
      await get().loadMessages();
    },
  };
}

export function noticeActions(set: SetStore, get: GetStore): NoticeActions {
  return {
    showToast(text, action = null, report = null) {
      set({ toast: text, toastAction: action, toastReport: report });
      const lasts = action || report || text.length > LONG_TEXT ? LONG_NOTICE_MS : NOTICE_MS;
      setTimeout(() => {
        if (get().toast === text) set({ toast: null, toastAction: null, toastReport: null });
      }, lasts);
    },

    tellFailure(error) {
      if (!isLockedError(error)) get().showToast(explainError(error));
    },

    async undoLast() {
      const { undo } = get();
      if (!undo) return;
      set({ undo: null });
      try {
        await undo.onUndo();
      } catch (error) {
        get().tellFailure(error);
      }
    },

    dropNewestUndo() {
      if (get().undo?.takesNewest) set({ undo: null });
    },
  };
}
