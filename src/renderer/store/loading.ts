import { listDeep, listOlder, listQuery, olderScope, PAGE } from "./listRequests";
import { refreshOnScreen } from "./onScreen";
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
        if (refresh) await refreshOnScreen(set, get, () => loadedKey === key);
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
