import type { MessageSummary } from "../../common/records/messages";
import { listDeep, listOlder, listQuery, olderScope, PAGE_SIZE, readRow } from "./listRequests";
import { keepOpenMessageListed } from "./openMessage";
import { withChangesSince } from "./recentChanges";
import { reuseUnchangedItems } from "./reuseUnchangedItems";
import type { ViewState } from "./state";
import type { GetStore, SetStore } from "./store";
import { shownCategories, tabScope } from "./tabs";
import { viewKey } from "./views";
import { refreshVisibleRows } from "./visibleRows";

export interface LoadingActions {
  /** Reloads the list for the current view and tab. */
  loadMessages(): Promise<void>;
  /** Reloads one row. */
  loadRow(id: string): Promise<void>;
  /** Appends the next older page, if need be from the server. */
  loadMore(): Promise<void>;
}

/** The rows on the screen. While another view loads, they are still those of the previous view. */
export const shownRows = ({ messages, previousRows }: ViewState) => previousRows ?? messages;

export function loadingActions(set: SetStore, get: GetStore): LoadingActions {
  /** The view and tab of the newest load; responses for any other are dropped. */
  let loadedKey = "";

  async function loadMessages(): Promise<void> {
    const key = `${viewKey(get().view)} ${get().inboxTab}`;
    const isRefresh = key === loadedKey;
    loadedKey = key;
    const isCurrent = () => key === loadedKey;
    set({ listLoading: true, ...(!isRefresh && { messages: [], previousRows: shownRows(get()) }) });
    try {
      await (isRefresh ? refreshList(isCurrent) : loadFirstPage(isCurrent));
    } catch (error) {
      // The old rows would appear to belong to the new view.
      if (!isRefresh && isCurrent()) set({ previousRows: null });
      throw error;
    } finally {
      // Until the new view has loaded, scrolling would continue from a row of the previous one.
      if (isCurrent()) set({ listLoading: false });
    }
  }

  async function loadFirstPage(isCurrent: () => boolean): Promise<void> {
    const { view } = get();
    const startedAt = Date.now();
    const page = await listDeep(view, shownCategories(get()), PAGE_SIZE);
    if (!isCurrent()) return;
    // The server can add older mail to a folder's list. Other views, such as a label, show only what is stored.
    const hasMore = olderScope(view) !== null || page.length >= PAGE_SIZE;
    await showRows(withChangesSince(startedAt, page), [], () => hasMore, isCurrent);
  }

  /** Reloads the visible rows first, then as many rows as are listed, and at least down to the open message. */
  async function refreshList(isCurrent: () => boolean): Promise<void> {
    const { view, messages, activeId, keptOpenMessage } = get();
    const startedAt = Date.now();
    await refreshVisibleRows(set, get, isCurrent);
    const depth = Math.max(PAGE_SIZE, messages.length);
    const openMessage = keptOpenMessage ? undefined : messages.find((row) => row.id === activeId);
    const rows = await listDeep(view, shownCategories(get()), depth, openMessage);
    if (!isCurrent()) return;
    const previous = get().messages;
    // New mail may have pushed the last row out of what was loaded.
    const isPaged = listQuery(view, shownCategories(get())) !== null;
    const isCut = isPaged && rows.length >= depth && rows.at(-1)?.id !== previous.at(-1)?.id;
    const hasMoreThan = (count: number) => get().hasMore || isCut || count > previous.length;
    await showRows(withChangesSince(startedAt, rows), previous, hasMoreThan, isCurrent);
  }

  /** Shows a view's rows, and the open message even if it is no longer one of them. */
  async function showRows(
    rows: MessageSummary[],
    previous: MessageSummary[],
    hasMoreThan: (count: number) => boolean,
    isCurrent: () => boolean,
  ): Promise<void> {
    loadTabCounts(isCurrent);
    const list = await keepOpenMessageListed(rows, previous, set, get);
    if (!isCurrent()) return;
    // The user has opened another message meanwhile, so start again.
    if (!list) return get().loadMessages();
    const messages = reuseUnchangedItems(shownRows(get()), list.messages);
    const hasMore = hasMoreThan(messages.length);
    set({ ...list, messages, previousRows: null, hasMore, ...selectionIn(messages, get()) });
  }

  function loadTabCounts(isCurrent: () => boolean): void {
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

  async function loadRow(id: string): Promise<void> {
    const fresh = await readRow(id);
    if (fresh) set({ messages: get().messages.map((row) => (row.id === id ? fresh : row)) });
  }

  async function loadMore(): Promise<void> {
    const { hasMore, listLoading, view, messages, keptOpenMessage } = get();
    const query = listQuery(view, shownCategories(get()));
    if (!hasMore || listLoading || !query) return;
    const key = loadedKey;
    const isCurrent = () => key === loadedKey;
    const scope = olderScope(view);
    const last = messages.findLast((row) => row.id !== keptOpenMessage?.id);
    set(scope ? { listLoading: true, olderMailState: "loading" } : { listLoading: true });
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
      if (scope) set({ olderMailState: exhausted && added.length === 0 ? "done" : "idle" });
    } catch {
      if (isCurrent()) set({ olderMailState: "error" });
    } finally {
      if (isCurrent()) set({ listLoading: false });
    }
  }

  return { loadMessages, loadRow, loadMore };
}

/**
 * Rows that have left the list are deselected, or the next action would change them without the user seeing
 * it.
 */
function selectionIn(messages: MessageSummary[], { selectedIds }: ViewState): Partial<ViewState> {
  if (selectedIds.length === 0) return {};
  const listed = new Set(messages.map((row) => row.id));
  const stillListed = selectedIds.filter((id) => listed.has(id));
  if (stillListed.length === selectedIds.length) return {};
  return { selectedIds: stillListed, ...(stillListed.length === 0 && { scopeAll: null }) };
}

/** While the whole view is selected, newly loaded rows are selected too, up to the counted total. */
function selectedWith(added: MessageSummary[], { scopeAll, selectedIds }: ViewState): Partial<ViewState> {
  if (!scopeAll) return {};
  return { selectedIds: [...selectedIds, ...added.map((row) => row.id)].slice(0, scopeAll.total) };
}
