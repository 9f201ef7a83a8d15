import { draftIdFromMessageId } from "../../common/draftMessageIds";
import type { MessageSummary } from "../../common/records/messages";
import { readRow } from "./listRequests";
import { noteKeptMove } from "./movedMail";
import type { KeptMove, ViewState } from "./state";
import type { GetStore, SetStore } from "./store";
import { shownCategories, tabOf } from "./tabs";
import { messageRole } from "./views";

export interface OpenMessageActions {
  /** Opens a message in the reading pane. */
  setActive(id: string | null): void;
  /** Removes the message that was listed only because it was open. */
  releaseKept(): void;
}

/** Why the open message is no longer listed; `before` is its row as it was. */
function describeMove(fresh: MessageSummary, before: MessageSummary | undefined, state: ViewState): KeptMove {
  // A message opened from elsewhere, such as a notification, was never in this list, so it hasn't moved.
  if (!before) return { kind: "other" };
  if (before.folderId !== fresh.folderId) {
    return { kind: "folder", folderId: fresh.folderId, from: before.folderId };
  }
  const { inboxTab: from, settings, folders } = state;
  const category = fresh.category ?? "primary";
  const listed = shownCategories(state)?.includes(category) ?? true;
  if (listed || from === "all" || messageRole(fresh, folders) !== "inbox") return { kind: "other" };
  return { kind: "tab", to: tabOf(category, settings), from };
}

/**
 * A draft gets a new row when its copy appears on the server or disappears from it. Finds that row.
 */
function successorOf(gone: MessageSummary | undefined, rows: MessageSummary[]): MessageSummary | undefined {
  const draftId = draftIdFromMessageId(gone?.messageId);
  return draftId ? rows.find(({ messageId }) => draftIdFromMessageId(messageId) === draftId) : undefined;
}

/** The open message whose new row is being looked for. */
let soughtId: string | null = null;

/** Goes on with the new row of the open message, which another device has moved, or closes it if it was deleted. */
async function switchToMovedRow(gone: MessageSummary, set: SetStore, get: GetStore): Promise<void> {
  if (soughtId === gone.id) return;
  soughtId = gone.id;
  // After a failed sync the message stays open, and the next reload asks again.
  const found = await mail.messages.findMoved(gone).catch(() => undefined);
  if (soughtId === gone.id) soughtId = null;
  const state = get();
  if (found === undefined || state.activeId !== gone.id) return;
  const isListed = state.messages.some(({ id }) => id === found?.id);
  const rows = found && !isListed ? [found] : [];
  set({
    activeId: found?.id ?? null,
    messages: state.messages.flatMap((row) => (row.id === gone.id ? rows : row)),
    keptRow: found && !isListed ? { id: found.id, move: describeMove(found, gone, state) } : null,
  });
}

/**
 * Puts the open message back into rows that no longer include it, so that it doesn't vanish while it is being
 * read. Returns null if another message was opened meanwhile.
 */
export async function keepOpenMessageListed(
  rows: MessageSummary[],
  previous: MessageSummary[],
  set: SetStore,
  get: GetStore,
): Promise<(Pick<ViewState, "messages" | "keptRow"> & { activeId?: string | null }) | null> {
  const { activeId } = get();
  if (activeId === null || rows.some((row) => row.id === activeId)) return { messages: rows, keptRow: null };
  const index = previous.findIndex((row) => row.id === activeId);
  const successor = successorOf(previous[index], rows);
  if (successor) return { messages: rows, keptRow: null, activeId: successor.id };
  const stored = await readRow(activeId).catch(() => undefined);
  const state = get();
  if (state.activeId !== activeId) return null;
  const gone = stored ? undefined : previous[index];
  const isMail = gone && !draftIdFromMessageId(gone.messageId);
  if (isMail) void switchToMovedRow(gone, set, get);
  const fresh = stored ?? (isMail ? gone : undefined);
  if (!fresh || fresh.flags.deleted) return { messages: rows, keptRow: null, activeId: null };

  const { keptRow } = state;
  const isExplained = keptRow?.id === activeId && keptRow.move.kind !== "other";
  const move = isExplained ? keptRow.move : describeMove(fresh, previous[index], state);
  // If it is older than all loaded rows, it hasn't left the list but is further down.
  const isBelow = move.kind === "other" && fresh.date < (rows.at(-1)?.date ?? "");
  const place = isBelow ? rows.length : Math.max(0, index);
  return { messages: rows.toSpliced(place, 0, fresh), keptRow: { id: activeId, move } };
}

export function openMessageActions(set: SetStore, get: GetStore): OpenMessageActions {
  return {
    setActive(id) {
      const { activeId, keptRow } = get();
      const changed = id !== activeId;
      if (changed && keptRow && keptRow.id !== id) get().releaseKept();
      set({ activeId: id, selectedIds: [], scopeAll: null, ...(id === null ? {} : { anchorId: id }) });
    },

    releaseKept() {
      const { keptRow, messages } = get();
      if (!keptRow) return;
      const row = messages.find((message) => message.id === keptRow.id);
      set({ keptRow: null, messages: messages.filter((message) => message !== row) });
      if (row) noteKeptMove(row, keptRow.move, set, get);
    },
  };
}
