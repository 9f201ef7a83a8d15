import { useCallback, useEffect, useLayoutEffect, useRef } from "react";
import { useStore } from "../store/store";

/** How near the end older mail is fetched. */
const NEAR_END = 200;

/** Fetches older mail when the end comes near, and until the pane is full. */
export function usePaging(scroller: React.RefObject<HTMLElement | null>): void {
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
export function useScrollPosition(scroller: React.RefObject<HTMLElement | null>, rowHeight: number): void {
  const messages = useStore((state) => state.messages);
  const activeId = useStore((state) => state.activeId);
  const view = useStore((state) => state.view);
  const inboxTab = useStore((state) => state.inboxTab);
  const layout = useStore((state) => state.settings?.readingPane);
  const shown = useRef({ view, inboxTab, messages, activeId, layout });

  useLayoutEffect(() => {
    const element = scroller.current!;
    const before = shown.current;
    shown.current = { view, inboxTab, messages, activeId, layout };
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
    if ((before.activeId !== activeId || before.layout !== layout) && activeId !== null) {
      const at = messages.findIndex((message) => message.id === activeId) * rowHeight;
      if (at < 0) return;
      const lowest = at + rowHeight - element.clientHeight;
      if (element.scrollTop > at) element.scrollTop = at;
      else if (element.scrollTop < lowest) element.scrollTop = lowest;
    }
  }, [scroller, rowHeight, messages, activeId, view, inboxTab, layout]);
}
