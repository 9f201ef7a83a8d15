import type { ReportContext } from "../../common/records/reports";
import { t } from "../i18n/t";
import { explainError, isLockedError } from "./explainError";
import type { NoticeAction, UndoNotice } from "./state";
import type { GetStore, SetStore } from "./store";

const NOTICE_MS = 4000;
/** For notices that have a button or are long. */
const LONG_NOTICE_MS = 8000;
const LONG_TEXT = 100;
export const SHORT_UNDO_MS = 8000;
export const LONG_UNDO_MS = 10_000;

/** The notices at the bottom of the window, and Undo for the last change. */
export interface NoticeActions {
  showToast(text: string, action?: NoticeAction | null): void;
  closeUnsentNotice(draftId: string): void;
  /**
   * Reports why something failed. Errors from the app lock are skipped, since the lock screen explains them.
   */
  showFailure(error: unknown): void;
  undoLast(): Promise<void>;
  /** Call after changing mail without showing a notice: an older Undo would otherwise revert that change. */
  dropOutdatedUndo(): void;
}

/** A notice whose Undo takes back the newest change that the core remembers. */
export function createUndoNotice(
  get: GetStore,
  label: string,
  durationMs: number,
  actions: NoticeAction[] = [],
): UndoNotice {
  return {
    label,
    actions,
    until: Date.now() + durationMs,
    undoesNewestChange: true,
    async onUndo() {
      await mail.messages.undo();
      await get().loadMessages();
      get().reopenRestored();
    },
  };
}

/** Reports the problem to the maker. The notice stays until it is in the report's screenshot. */
export const reportAction = (get: GetStore, context: ReportContext): NoticeAction => ({
  label: t("report.thisProblem"),
  run: () => get().openReport(context),
});

export function noticeActions(set: SetStore, get: GetStore): NoticeActions {
  let toastTimer: ReturnType<typeof setTimeout> | undefined;
  return {
    showToast(text, action = null) {
      set({ toast: text, toastAction: action });
      const durationMs = action || text.length > LONG_TEXT ? LONG_NOTICE_MS : NOTICE_MS;
      clearTimeout(toastTimer);
      toastTimer = setTimeout(() => set({ toast: null, toastAction: null }), durationMs);
    },

    closeUnsentNotice: (draftId) =>
      set(({ unsentLetters }) => ({
        unsentLetters: unsentLetters.filter((letter) => letter.draftId !== draftId),
      })),

    showFailure(error) {
      if (!isLockedError(error)) get().showToast(explainError(error));
    },

    async undoLast() {
      const { undo, toast } = get();
      if (!undo) return;
      set({ undo: null });
      try {
        await undo.onUndo();
        // Screen readers announce this notice, but not the mail that is back in the list.
        if (get().toast === toast) get().showToast(t("undo.done"));
      } catch (error) {
        get().showFailure(error);
      }
    },

    dropOutdatedUndo() {
      if (get().undo?.undoesNewestChange) set({ undo: null });
    },
  };
}
