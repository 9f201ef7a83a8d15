import type { MessageSummary } from "../../common/records/messages";
import type { MessageFlagPatch } from "../../common/records/requests";
import { explainError } from "./explainError";
import { rememberChange } from "./recentChanges";
import type { GetStore, SetStore } from "./store";
import { spansFolders } from "./views";

/** Optimistic changes to the list, shown before the core has made them. */

/** The message to show after rows leave the list. It changes only if the open message is among them. */
function nextOpenId(
  { messages, activeId }: ReturnType<GetStore>,
  leaving: ReadonlySet<string>,
): string | null {
  if (activeId === null) return null;
  const stays = (row: MessageSummary) => !leaving.has(row.id);
  const at = messages.findIndex((row) => row.id === activeId);
  if (at >= 0 && stays(messages[at]!)) return activeId;
  const next = messages.slice(at + 1).find(stays) ?? messages.slice(0, Math.max(0, at)).findLast(stays);
  return next?.id ?? null;
}

interface RemoveOptions {
  /** The mail goes to another folder, but not to Trash or Spam. */
  isFiled?: boolean;
}

export function optimisticChanges(set: SetStore, get: GetStore) {
  function changeRows(ids: readonly string[], change: (row: MessageSummary) => MessageSummary): void {
    const changed = new Set(ids);
    set({ messages: get().messages.map((row) => (changed.has(row.id) ? change(row) : row)) });
  }

  /** Removes rows from the list; `activeId` is the message to have open afterwards. */
  function removeRows(
    ids: readonly string[],
    activeId: string | null,
    { isFiled = false }: RemoveOptions,
  ): void {
    const leaving = new Set(ids);
    const { messages, keptOpenMessage, view, folders, activeId: openId, selectedIds, anchorId } = get();
    const stay = isFiled && spansFolders(view, folders);
    const throughAnchor = messages.slice(0, messages.findIndex((row) => row.id === anchorId) + 1);
    set({
      beforeRemoval: stay ? null : { activeId: openId, selectedIds, anchorId },
      messages: stay ? messages : messages.filter((row) => !leaving.has(row.id)),
      activeId,
      // Keys and Shift go on from the open message. If there is none, they go on from the row above the removed ones.
      anchorId: activeId ?? throughAnchor.findLast((row) => stay || !leaving.has(row.id))?.id ?? null,
      selectedIds: [],
      scopeAll: null,
      ...(keptOpenMessage && leaving.has(keptOpenMessage.id) ? { keptOpenMessage: null } : {}),
    });
    if (!stay) rememberChange(ids);
  }

  return {
    changeRows,
    /** Leaves the pane empty if the open message is removed. */
    removeAndClose(ids: readonly string[], options: RemoveOptions = {}): void {
      const { activeId } = get();
      removeRows(ids, activeId !== null && ids.includes(activeId) ? null : activeId, options);
    },
    removeAndOpenNext: (ids: readonly string[], options: RemoveOptions = {}) =>
      removeRows(ids, nextOpenId(get(), new Set(ids)), options),

    setFlags(ids: readonly string[], patch: MessageFlagPatch): void {
      changeRows(ids, (row) => ({ ...row, flags: { ...row.flags, ...patch } }));
      rememberChange(ids, patch);
    },

    /** Waits for the request behind an optimistic change, and reloads the list if it fails. */
    async commitOrReload(request: Promise<unknown>, explain = (reason: string) => reason): Promise<boolean> {
      try {
        await request;
        // Older matches take the place of what has left the results. Other lists are reloaded after each change.
        if (get().view.kind === "search" && get().hasMore) void get().loadMessages();
        return true;
      } catch (error) {
        get().showToast(explain(explainError(error)));
        await get().loadMessages();
        return false;
      }
    },
  };
}
