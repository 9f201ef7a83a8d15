import type { MessageSummary } from "../../common/records/messages";
import { listDeep, listOlder, listQuery, olderScope, PAGE, readRow } from "./listRequests";
import { refreshOnScreen } from "./onScreen";
import { holdOpenMessage } from "./openMessage";
import { withChangesSince } from "./recentChanges";
import { keepUnchanged } from "./rows";
import type { ViewState } from "./state";
import type { GetStore, SetStore } from "./store";
import { shownCategories, tabScope } from "./tabs";
import { viewKey } from "./views";

export interface LoadingActions {
  /** Reloads the list for the current view and tab. */
  loadMessages(): Promise<void>;
  /** Reloads one row. */
  loadRow(id: string): Promise<void>;
  /** Appends the next older page, if need be from the server. */
  loadMore(): Promise<void>;
}

/**
 * Rows that have left the list are deselected, or the next action would change them without the user seeing
 * it.
 */
function selectionIn(messages: MessageSummary[], { selectedIds }: ViewState): Partial<ViewState> {
  if (selectedIds.length === 0) return {};
  const listed = new Set(messages.map((row) => row.id));
  const left = selectedIds.filter((id) => listed.has(id));
  if (left.length === selectedIds.length) return {};
  return { selectedIds: left, ...(left.length === 0 && { scopeAll: null }) };
}

/** While the whole view is selected, newly loaded rows are selected too, up to the counted total. */
function selectedWith(added: MessageSummary[], { scopeAll, selectedIds }: ViewState): Partial<ViewState> {
  if (!scopeAll) return {};
  return { selectedIds: [...selectedIds, ...added.map((row) => row.id)].slice(0, scopeAll.total) };
}

export function loadingActions(set: SetStore, get: GetStore): LoadingActions {
  /** The view and tab of the newest load; answers for any other are dropped. */
  let loadedKey = "";

  function readTabCounts(isCurrent: () => boolean): void {
    const { view, folders, settings } = get();
    const scope = settings?.inbox.tabs ? tabScope(view, folders) : null;
    if (!scope) {
      set({ tabCounts: null });
      return;
    }
    mail.categories.counts(scope).then(
      (tabCounts) => {
        if (isCurrent()) set({ tabCounts });
      },
      () => {},
    );
  }

  /** Reads the list, on a refresh as deep as before. False if another message was opened meanwhile. */
  async function readList(isRefresh: boolean, isCurrent: () => boolean): Promise<boolean> {
    const { view, messages: shown, activeId, kept } = get();
    const startedAt = Date.now();
    const depth = Math.max(PAGE, isRefresh ? shown.length : 0);
    if (isRefresh) await refreshOnScreen(set, get, isCurrent);
    const open = isRefresh && kept === null ? shown.find((row) => row.id === activeId) : undefined;
    const answer = await listDeep(view, shownCategories(get()), depth, open);
    if (!isCurrent()) return true;
    readTabCounts(isCurrent);
    const previous = isRefresh ? get().messages : [];
    const result = await holdOpenMessage(withChangesSince(startedAt, answer), previous, set, get);
    if (!isCurrent()) return true;
    if (!result) return false;
    const messages = keepUnchanged(get().messages, result.messages);
    const hasMore = isRefresh
      ? get().hasMore || messages.length > previous.length
      : olderScope(view) !== null || answer.length >= PAGE;
    set({ ...result, messages, hasMore, ...selectionIn(messages, get()) });
    return true;
  }

  return {
    async loadMessages() {
      const key = `${viewKey(get().view)} ${get().inboxTab}`;
      const isRefresh = key === loadedKey;
      loadedKey = key;
      const isCurrent = () => key === loadedKey;
      set({ listLoading: true });
      try {
        if (!(await readList(isRefresh, isCurrent))) await get().loadMessages();
      } catch (error) {
        // Clear the old rows, or they would appear to belong to the new view.
        if (!isRefresh && isCurrent()) set({ messages: [] });
        throw error;
      } finally {
        // Until the new view has loaded, scrolling would continue from a row of the previous one.
        if (isCurrent()) set({ listLoading: false });
      }
    },

    async loadRow(id) {
      const fresh = await readRow(id);
      if (fresh) set({ messages: get().messages.map((row) => (row.id === id ? fresh : row)) });
    },

    async loadMore() {
      const { hasMore, listLoading, view, messages, kept } = get();
      const query = listQuery(view, shownCategories(get()));
      if (!hasMore || listLoading || !query) return;
      const key = loadedKey;
      const isCurrent = () => key === loadedKey;
      const scope = olderScope(view);
      const last = messages.findLast((row) => row.id !== kept?.id);
      set(scope ? { listLoading: true, older: "loading" } : { listLoading: true });
      try {
        const { page, exhausted } = await listOlder(query, scope, last);
        if (!isCurrent()) return;
        const listed = new Set(get().messages.map((row) => row.id));
        const added = page.filter((row) => !listed.has(row.id));
        set({
          messages: [...get().messages, ...added],
          hasMore: added.length > 0 || !exhausted,
          ...selectedWith(added, get()),
        });
        if (scope) set({ older: exhausted && added.length === 0 ? "done" : "idle" });
      } catch {
        if (isCurrent()) set({ older: "error" });
      } finally {
        if (isCurrent()) set({ listLoading: false });
      }
    },
  };
}
