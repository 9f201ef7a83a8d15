import { type KeyboardEvent, useCallback, useEffect, useLayoutEffect, useMemo, useRef } from "react";
import { useT } from "../i18n/useT";
import { useAccountLabels } from "../people/usePeople";
import { noteOnScreen } from "../store/loading";
import { useStore } from "../store/store";
import { rowTabTag } from "../store/tabs";
import { isDraftRow } from "../store/views";
import { Spinner } from "../ui/Spinner";
import { coversList } from "./coversList";
import { EmptyList } from "./EmptyList";
import { useTabbed } from "./MessageList";
import { MessageRow, type RowActions } from "./MessageRow";
import { usePreviews } from "./usePreviews";
import { useRowWindow } from "./useRowWindow";

/** Three lines of text and the row's own space above and below, by density. */
const ROW_HEIGHT = { comfortable: 80, compact: 72 };
/** How near the end older mail is fetched. */
const NEAR_END = 200;

const rowActions: RowActions = {
  open(message) {
    const { folders, editDraft, setActive } = useStore.getState();
    if (isDraftRow(message, folders)) void editDraft(message.id);
    else setActive(message.id);
  },
  toggle: (id) => useStore.getState().toggleSelect(id),
  range: (id) => useStore.getState().selectRange(id),
  star: (message) => useStore.getState().act(message.flags.flagged ? "unstar" : "star", [message.id]),
  menu(id, x, y) {
    const { selectedIds, clearSelection, setActive, openMenu } = useStore.getState();
    const inSelection = selectedIds.includes(id);
    // Where the open message takes the list's place, a look at the menu must not open one.
    if (!inSelection && coversList()) clearSelection();
    else if (!inSelection) setActive(id);
    openMenu({ ids: inSelection ? selectedIds : [id], x, y });
  },
};

/** The menu key opens the menu at the open message's row, wherever the pointer is. */
function onMenuKey(event: KeyboardEvent<HTMLElement>): void {
  if (event.key !== "ContextMenu" && !(event.key === "F10" && event.shiftKey)) return;
  const { activeId } = useStore.getState();
  if (activeId === null) return;
  event.preventDefault();
  event.stopPropagation();
  const row = event.currentTarget.querySelector(`[data-id="${CSS.escape(activeId)}"]`);
  const { left, bottom } = row?.getBoundingClientRect() ?? { left: 0, bottom: 0 };
  rowActions.menu(activeId, left + 40, bottom - 4);
}

export function ListBody() {
  const scroller = useRef<HTMLDivElement>(null);
  const messages = useStore((state) => state.messages);
  const loading = useStore((state) => state.listLoading);
  const arriving = useFirstMail();
  const rowHeight = useStore((state) => ROW_HEIGHT[state.settings?.density ?? "comfortable"]);
  const { first, end } = useRowWindow(scroller, rowHeight, messages.length);
  useEffect(() => noteOnScreen({ first, end }), [first, end]);
  usePaging(scroller);
  useScrollPosition(scroller, rowHeight);

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only takes the menu key for the open message
    <div
      ref={scroller}
      data-message-list
      tabIndex={-1}
      onKeyDown={onMenuKey}
      className="min-h-0 flex-1 overflow-y-auto overscroll-contain pb-2 focus-visible:outline-none [overflow-anchor:none]"
    >
      {messages.length === 0 && !loading && !arriving && <EmptyList />}
      {messages.length > 0 && (
        // biome-ignore lint/a11y/useSemanticElements: a table can't lay out rows like these
        <div
          role="grid"
          aria-rowcount={messages.length}
          style={{ height: messages.length * rowHeight, paddingTop: first * rowHeight }}
        >
          <Rows first={first} end={end} rowHeight={rowHeight} />
        </div>
      )}
      <ListEnd />
    </div>
  );
}

function Rows({ first, end, rowHeight }: { first: number; end: number; rowHeight: number }) {
  const messages = useStore((state) => state.messages);
  const activeId = useStore((state) => state.activeId);
  const selectedIds = useStore((state) => state.selectedIds);
  const accounts = useStore((state) => state.accounts);
  const settings = useStore((state) => state.settings);
  const inboxTab = useStore((state) => state.inboxTab);
  const accountLabels = useAccountLabels();
  const tabbed = useTabbed();
  const selected = useMemo(() => new Set(selectedIds), [selectedIds]);
  const colors = useMemo(() => new Map(accounts.map(({ id, color }) => [id, color])), [accounts]);
  const rows = messages.slice(first, end);
  usePreviews(rows);
  return rows.map((message) => (
    <div key={message.id} className="contain-strict" style={{ height: rowHeight }}>
      <MessageRow
        message={message}
        active={message.id === activeId}
        selected={selected.has(message.id)}
        showCheck={selected.size > 0}
        showAccount={accounts.length > 1}
        accountColor={colors.get(message.accountId) || "#6C4BD8"}
        accountLabel={accountLabels.get(message.accountId) ?? ""}
        tabTag={tabbed ? rowTabTag(message.category, inboxTab, settings) : null}
        actions={rowActions}
      />
    </div>
  ));
}

/** Some account's mail is on its way for the first time, so that nobody can say yet that there is none. */
const useFirstMail = () =>
  useStore(({ syncStatus }) =>
    Object.values(syncStatus).some(({ syncing, lastSyncAt }) => syncing && !lastSyncAt),
  );

/** Fetches older mail when the end comes near, and until the pane is full. */
function usePaging(scroller: React.RefObject<HTMLElement | null>): void {
  const count = useStore((state) => state.messages.length);
  const loading = useStore((state) => state.listLoading);
  const hasMore = useStore((state) => state.hasMore);
  const older = useStore((state) => state.older);

  const fetchNearEnd = useCallback(() => {
    const element = scroller.current;
    const state = useStore.getState();
    if (!element || state.older === "error") return;
    if (element.scrollTop + element.clientHeight >= element.scrollHeight - NEAR_END) state.loadMore();
  }, [scroller]);

  useEffect(() => {
    const element = scroller.current!;
    element.addEventListener("scroll", fetchNearEnd, { passive: true });
    return () => element.removeEventListener("scroll", fetchNearEnd);
  }, [scroller, fetchNearEnd]);

  useEffect(() => {
    if (count > 0 && !loading && hasMore && older !== "error") fetchNearEnd();
  }, [count, loading, hasMore, older, fetchNearEnd]);
}

/** Keeps in view what the person looks at: new mail does not push the rows away, and the open message stays visible. */
function useScrollPosition(scroller: React.RefObject<HTMLElement | null>, rowHeight: number): void {
  const messages = useStore((state) => state.messages);
  const activeId = useStore((state) => state.activeId);
  const view = useStore((state) => state.view);
  const inboxTab = useStore((state) => state.inboxTab);
  const shown = useRef({ view, inboxTab, messages, activeId });

  useLayoutEffect(() => {
    const element = scroller.current!;
    const before = shown.current;
    shown.current = { view, inboxTab, messages, activeId };
    if (before.view !== view || before.inboxTab !== inboxTab) {
      element.scrollTop = 0;
      return;
    }
    if (before.messages !== messages && element.scrollTop > 0) {
      const top = Math.floor(element.scrollTop / rowHeight);
      const id = before.messages[top]?.id;
      const now = messages[top]?.id === id ? top : messages.findIndex((message) => message.id === id);
      if (now >= 0) element.scrollTop += (now - top) * rowHeight;
    }
    if (before.activeId !== activeId && activeId !== null) {
      const at = messages.findIndex((message) => message.id === activeId) * rowHeight;
      if (at < 0) return;
      const lowest = at + rowHeight - element.clientHeight;
      if (element.scrollTop > at) element.scrollTop = at;
      else if (element.scrollTop < lowest) element.scrollTop = lowest;
    }
  }, [scroller, rowHeight, messages, activeId, view, inboxTab]);
}

function ListEnd() {
  const t = useT();
  const loading = useStore((state) => state.listLoading);
  const older = useStore((state) => state.older);
  const hasMore = useStore((state) => state.hasMore);
  const empty = useStore((state) => state.messages.length === 0);
  const arriving = useFirstMail();
  const pages = useStore(({ view }) => ["folder", "role", "label"].includes(view.kind));
  const retry = () => {
    useStore.setState({ older: "idle" });
    useStore.getState().loadMore();
  };
  const place = "flex items-center justify-center gap-2 py-4 text-xs text-muted";
  // A refresh of rows that are there already passes unseen.
  if ((loading && (empty || older === "loading")) || (arriving && empty)) {
    return (
      <div className={place}>
        <Spinner />
        {t(older === "loading" ? "list.loadingOlder" : "common.loading")}
      </div>
    );
  }
  if (older === "error") {
    return (
      <div className={place}>
        {t("list.olderError")}
        <button type="button" onClick={retry} className="font-medium text-accent hover:underline">
          {t("list.retry")}
        </button>
      </div>
    );
  }
  return !hasMore && !empty && pages ? <div className={place}>{t("list.noOlder")}</div> : null;
}
