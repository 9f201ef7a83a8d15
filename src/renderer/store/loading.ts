import type { MessageSummary } from "../../common/records/messages";
import { listAfter, listDeep, listOlder, listQuery, olderScope, PAGE } from "./listRequests";
import { holdOpenMessage } from "./openMessage";
import { withChangesSince } from "./recentChanges";
import { keepUnchanged } from "./rows";
import { type InboxTab, type MailView, UNIFIED_INBOX, type ViewState } from "./state";
import type { GetStore, SetStore } from "./store";
import { shownCategories, tabScope } from "./tabs";
import { isSearch, viewKey } from "./views";

export interface LoadingActions {
  setView(view: MailView): void;
  setInboxTab(tab: InboxTab): void;
  runSearch(): void;
  /** Reads the list of the current view and tab again. */
  loadMessages(): Promise<void>;
  /** Appends the next older page, if need be from the server. */
  loadMore(): Promise<void>;
}

/** Which of the rows the list draws now. */
let onScreen = { first: 0, end: PAGE };

export function noteOnScreen(rows: { first: number; end: number }): void {
  onScreen = rows;
}

const FRESH_LIST: Partial<ViewState> = {
  activeId: null,
  selectedIds: [],
  anchorId: null,
  scopeAll: null,
  scopeCount: null,
  hasMore: true,
  older: "idle",
  menu: null,
};

export function loadingActions(set: SetStore, get: GetStore): LoadingActions {
  /** The view and tab of the newest load; answers for any other are dropped. */
  let loadedKey = "";
  const currentKey = () => `${viewKey(get().view)} ${get().inboxTab}`;

  /** In a long list the rows on screen come first, and all others after them. */
  async function refreshOnScreen(key: string, startedAt: number): Promise<void> {
    const query = listQuery(get().view, shownCategories(get()));
    if (!query || get().messages.length <= 2 * PAGE) return;
    const { first, end } = onScreen;
    const above = get().messages[first - 1];
    const page = await listAfter(query, above, Math.max(1, end - first));
    const { messages, activeId } = get();
    const start = above ? messages.findIndex((row) => row.id === above.id) + 1 : 0;
    const last = messages.findIndex((row) => row.id === page.at(-1)?.id);
    if (loadedKey !== key || last < start) return;
    const fresh = withChangesSince(startedAt, page);
    const listed = new Set(fresh.map((row) => row.id));
    const others = (part: MessageSummary[]) => part.filter((row) => !listed.has(row.id));
    const rows = [...others(messages.slice(0, start)), ...fresh, ...others(messages.slice(last + 1))];
    if (activeId === null || rows.some((row) => row.id === activeId)) {
      set({ messages: keepUnchanged(messages, rows) });
    }
  }

  function readTabCounts(): void {
    const { view, folders, settings } = get();
    const scope = settings?.inbox.tabs ? tabScope(view, folders) : null;
    if (!scope) {
      set({ tabCounts: null });
      return;
    }
    const key = loadedKey;
    mail.categories.counts(scope).then(
      (tabCounts) => {
        if (key === loadedKey) set({ tabCounts });
      },
      () => {},
    );
  }

  return {
    setView(view) {
      get().releaseKept();
      // Left in its field, the word would seem to narrow a folder too.
      const searchQuery = isSearch(view) ? get().searchQuery : "";
      set({ ...FRESH_LIST, view, searchQuery, route: "mail", inboxTab: "primary" });
      void get().loadMessages();
    },

    setInboxTab(tab) {
      get().releaseKept();
      set({ ...FRESH_LIST, inboxTab: tab });
      void get().loadMessages();
    },

    runSearch() {
      const query = get().searchQuery.trim();
      get().setView(query ? { kind: "search", query } : UNIFIED_INBOX);
    },

    async loadMessages() {
      const key = currentKey();
      const refresh = key === loadedKey;
      loadedKey = key;
      const { view } = get();
      const shown = refresh ? get().messages.length : 0;
      const startedAt = Date.now();
      set({ listLoading: true });
      try {
        if (refresh) await refreshOnScreen(key, startedAt);
        const answer = await listDeep(view, shownCategories(get()), Math.max(PAGE, shown));
        if (loadedKey !== key) return;
        readTabCounts();
        const previous = refresh ? get().messages : [];
        const result = await holdOpenMessage(withChangesSince(startedAt, answer), previous, get);
        if (loadedKey !== key) return;
        if (!result) {
          void get().loadMessages();
          return;
        }
        const messages = keepUnchanged(get().messages, result.messages);
        const hasMore = refresh
          ? get().hasMore || messages.length > previous.length
          : olderScope(view) !== null || answer.length >= PAGE;
        set({ ...result, messages, hasMore });
      } finally {
        set({ listLoading: false });
      }
    },

    async loadMore() {
      const { hasMore, listLoading, view, messages, kept } = get();
      const query = listQuery(view, shownCategories(get()));
      if (!hasMore || listLoading || !query) return;
      const key = loadedKey;
      const scope = olderScope(view);
      const last = messages.findLast((row) => row.id !== kept?.id);
      set(scope ? { listLoading: true, older: "loading" } : { listLoading: true });
      try {
        const { page, exhausted } = await listOlder(query, scope, last);
        if (loadedKey !== key) return;
        const listed = new Set(get().messages.map((row) => row.id));
        const added = page.filter((row) => !listed.has(row.id));
        set({ messages: [...get().messages, ...added], hasMore: added.length > 0 || !exhausted });
        if (scope) set({ older: exhausted && added.length === 0 ? "done" : "idle" });
      } catch {
        if (loadedKey === key) set({ older: "error" });
      } finally {
        set({ listLoading: false });
      }
    },
  };
}
