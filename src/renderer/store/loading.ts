import type { Folder } from "../../common/records/accounts";
import type { MessageQuery, MessageSummary } from "../../common/records/messages";
import type { OlderScope } from "../../common/records/requests";
import type { AppSettings } from "../../common/records/settings";
import { noteKeptMove } from "./movedMail";
import { keepUnchanged } from "./rows";
import { type InboxTab, type KeptMove, type MailView, UNIFIED_INBOX, type ViewState } from "./state";
import type { GetStore, SetStore } from "./store";
import { categoriesForTab, LABEL_ORDER, tabOf, tabScope, tabStrip } from "./tabs";
import { viewKey } from "./views";

const PAGE = 100;
const REQUEST_MAX = 500;
const SERVER_FILLS = 3;
const REMOVED_MS = 60_000;

export interface LoadingActions {
  setView(view: MailView): void;
  setInboxTab(tab: InboxTab): void;
  runSearch(): void;
  /** Reads the list of the current view and tab again. */
  loadMessages(): Promise<void>;
  /** Appends the next older page, if need be from the server. */
  loadMore(): Promise<void>;
  /** Opens a message in the reading pane. */
  setActive(id: string | null): void;
  /** Lets go of the open message that no longer belongs to the list. */
  releaseKept(quiet?: boolean): void;
  /** What the shown tab adds to a list query. */
  tabFilter(): Pick<MessageQuery, "categories">;
}

/** Which of the rows the list draws now. */
let onScreen = { first: 0, end: PAGE };

export function noteOnScreen(rows: { first: number; end: number }): void {
  onScreen = rows;
}

/** When actions took rows out of the list: a load that began earlier must not bring them back. */
const removedAt = new Map<string, number>();

export function markRemoved(ids: readonly string[]): void {
  const now = Date.now();
  for (const [id, at] of removedAt) {
    if (at < now - REMOVED_MS) removedAt.delete(id);
  }
  for (const id of ids) removedAt.set(id, now);
}

const wasRemovedSince = ({ id }: MessageSummary, time: number) => (removedAt.get(id) ?? 0) >= time;

/** After a refused action its rows may come back at once. */
export function forgetRemoved(): void {
  removedAt.clear();
}

/** The first rows of a query, up to a depth that may be more than one request gives. */
async function listDeep(query: MessageQuery, depth: number): Promise<MessageSummary[]> {
  const rows: MessageSummary[] = [];
  while (rows.length < depth) {
    const limit = Math.min(REQUEST_MAX, depth - rows.length);
    const page = await mail.messages.list({ ...query, ...after(rows.at(-1)), limit });
    rows.push(...page);
    if (page.length < limit) break;
  }
  return rows;
}

function after(last: MessageSummary | undefined): Pick<MessageQuery, "before" | "beforeId"> {
  return last ? { before: last.date, beforeId: last.id } : {};
}

/** The folders that the server can fill with older mail. */
function olderScope(view: MailView): OlderScope | null {
  if (view.kind === "folder") return { folderId: view.folderId };
  return view.kind === "role" ? { role: view.role } : null;
}

function describeMove(
  fresh: MessageSummary,
  before: MessageSummary | null,
  context: {
    view: MailView;
    tab: InboxTab;
    settings: AppSettings | null;
    folders: Record<string, Folder[]>;
  },
): KeptMove {
  const { view, tab, settings, folders } = context;
  if (before && before.folderId !== fresh.folderId) {
    return { kind: "folder", folderId: fresh.folderId, from: before.folderId };
  }
  const inInbox = folders[fresh.accountId]?.find((folder) => folder.id === fresh.folderId)?.role === "inbox";
  if (tab !== "all" && settings?.inbox.tabs && tabScope(view, folders) && inInbox) {
    const category = fresh.category ?? "primary";
    if (!categoriesForTab(tab, settings).includes(category)) {
      return { kind: "tab", to: tabOf(category, settings), from: tab };
    }
  }
  return { kind: "other" };
}

function byPriority(a: MessageSummary, b: MessageSummary): number {
  const rank = (row: MessageSummary) => (row.aiLabel ? (LABEL_ORDER[row.aiLabel] ?? 9) : 9);
  return rank(a) - rank(b) || (a.date < b.date ? 1 : a.date > b.date ? -1 : 0);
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

  function listQuery(view: MailView): MessageQuery | null {
    if (view.kind === "label") return { labelId: view.labelId };
    if (view.kind === "folder") return { folderId: view.folderId, ...get().tabFilter() };
    return view.kind === "role" ? { role: view.role, ...get().tabFilter() } : null;
  }

  async function readRows(view: MailView, depth: number): Promise<MessageSummary[]> {
    switch (view.kind) {
      case "search":
        return mail.messages.search(view.query);
      case "aisearch":
        return mail.ai.runSearch(view.spec);
      case "snoozed":
        return mail.messages.list({ snoozedOnly: true, limit: 500 });
      case "priority": {
        const label = view.label ? { label: view.label } : {};
        return (await mail.messages.list({ role: "inbox", limit: 300, ...label })).sort(byPriority);
      }
      default:
        return listDeep(listQuery(view)!, depth);
    }
  }

  /** In a long list the rows on screen come first, and all others after them. */
  async function refreshOnScreen(view: MailView, key: string, startedAt: number): Promise<void> {
    const query = listQuery(view);
    if (!query || get().messages.length <= 2 * PAGE) return;
    const { first, end } = onScreen;
    const above = get().messages[first - 1];
    const page = await mail.messages.list({ ...query, ...after(above), limit: Math.max(1, end - first) });
    const { messages, activeId } = get();
    const start = above ? messages.findIndex((row) => row.id === above.id) + 1 : 0;
    const last = messages.findIndex((row) => row.id === page.at(-1)?.id);
    if (loadedKey !== key || last < start) return;
    const fresh = page.filter((row) => !wasRemovedSince(row, startedAt));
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

  /** Puts the open message back among rows that no longer list it; null when the rows are out of date. */
  async function holdOpenMessage(
    rows: MessageSummary[],
    previous: MessageSummary[],
    key: string,
  ): Promise<Partial<ViewState> | null> {
    const { activeId, kept } = get();
    if (activeId === null || rows.some((row) => row.id === activeId)) return { messages: rows, kept: null };
    const fresh = await mail.messages.get(activeId).catch(() => null);
    if (get().activeId !== activeId || loadedKey !== key) return null;
    if (!fresh || fresh.flags.deleted) return { messages: rows, kept: null, activeId: null };
    const index = previous.findIndex((row) => row.id === activeId);
    const { view, inboxTab: tab, settings, folders } = get();
    const move =
      kept?.id === activeId && kept.move.kind !== "other"
        ? kept.move
        : describeMove(fresh, previous[index] ?? null, { view, tab, settings, folders });
    // Older than all that was read, it has not left the list but stands further down.
    const isBelow = move.kind === "other" && fresh.date < (rows.at(-1)?.date ?? "");
    const place = isBelow ? rows.length : Math.max(0, index);
    return { messages: rows.toSpliced(place, 0, fresh), kept: { id: activeId, move } };
  }

  return {
    setView(view) {
      get().releaseKept();
      const searching = view.kind === "search" || view.kind === "aisearch";
      // Left in its field, the word would seem to narrow a folder too.
      const searchQuery = searching ? get().searchQuery : "";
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
        if (refresh) await refreshOnScreen(view, key, startedAt);
        const answer = await readRows(view, Math.max(PAGE, shown));
        if (loadedKey !== key) return;
        const previous = refresh ? get().messages : [];
        const rows = answer.filter((row) => !wasRemovedSince(row, startedAt));
        readTabCounts();
        const result = await holdOpenMessage(rows, previous, key);
        if (!result) {
          if (loadedKey === key) void get().loadMessages();
          return;
        }
        const messages = keepUnchanged(get().messages, result.messages!);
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
      const query = listQuery(view);
      if (!hasMore || listLoading || !query) return;
      const key = loadedKey;
      const scope = olderScope(view);
      const last = messages.findLast((row) => row.id !== kept?.id);
      const readPage = () => mail.messages.list({ ...query, ...after(last), limit: PAGE });
      set(scope ? { listLoading: true, older: "loading" } : { listLoading: true });
      try {
        let page = await readPage();
        let exhausted = scope === null;
        for (let fill = 0; scope && fill < SERVER_FILLS; fill++) {
          const until = page.length >= PAGE ? { until: page.at(-1)!.date } : {};
          const older = await mail.messages.loadOlder({ ...scope, ...until });
          exhausted = older.exhausted;
          if (older.pulled > 0) page = await readPage();
          if (older.pulled === 0 || page.length >= PAGE || exhausted) break;
        }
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

    setActive(id) {
      const { activeId, kept, features } = get();
      const changed = id !== activeId;
      if (changed && kept && kept.id !== id) get().releaseKept();
      set({ activeId: id, selectedIds: [], scopeAll: null, ...(id === null ? {} : { anchorId: id }) });
      if (changed && features.plugins) mail.plugins.messageOpened(id).catch(() => {});
    },

    releaseKept(quiet = false) {
      const { kept, messages } = get();
      if (!kept) return;
      const row = messages.find((message) => message.id === kept.id);
      set({ kept: null, messages: messages.filter((message) => message !== row) });
      if (!quiet && row) noteKeptMove(row, kept.move, set, get);
    },

    tabFilter() {
      const { settings, view, folders, inboxTab } = get();
      if (!settings?.inbox.tabs || !tabScope(view, folders)) return {};
      const offersAll = tabStrip(settings).includes("all");
      if (inboxTab === "all" && offersAll) return {};
      return { categories: categoriesForTab(inboxTab === "all" ? "primary" : inboxTab, settings) };
    },
  };
}
