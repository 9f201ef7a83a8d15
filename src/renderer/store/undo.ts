import type { UndoNotice } from "./state";
import type { GetStore } from "./store";

export const SHORT_UNDO_MS = 8000;
export const LONG_UNDO_MS = 10_000;

/** A notice whose Undo takes back the newest change that the core remembers. */
export function newestUndo(
  get: GetStore,
  label: string,
  lasts: number,
  extra?: UndoNotice["extra"],
): UndoNotice {
  return {
    label,
    until: Date.now() + lasts,
    takesNewest: true,
    ...(extra && { extra }),
    async onUndo() {
      await mail.messages.undo();
      await get().loadMessages();
    },
  };
}
