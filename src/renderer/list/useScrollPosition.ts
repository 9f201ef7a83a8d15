import { useLayoutEffect, useMemo, useRef } from "react";
import type { MessageSummary } from "../../common/records/messages";
import { coversList } from "../store/coversList";
import { useStore } from "../store/store";

/** How the list was when another screen took its place. */
let left: { shown: Shown; scrollTop: number } | null = null;

type Shown = ReturnType<typeof useShown>;

function useShown() {
  const messages = useStore((state) => state.messages);
  const activeId = useStore((state) => state.activeId);
  const view = useStore((state) => state.view);
  const inboxTab = useStore((state) => state.inboxTab);
  const layout = useStore((state) => state.settings?.readingPane);
  return useMemo(
    () => ({ messages, activeId, view, inboxTab, layout }),
    [messages, activeId, view, inboxTab, layout],
  );
}

/**
 * Keeps in view what the user looks at: new mail does not push the rows away, the open message stays visible, and who
 * comes back from it or from another screen finds the list where it was.
 */
export function useScrollPosition(scroller: React.RefObject<HTMLElement | null>, rowHeight: number): void {
  const now = useShown();
  const shown = useRef<Shown>(null);

  useLayoutEffect(() => {
    const element = scroller.current!;
    const before = shown.current ?? left?.shown ?? now;
    if (!shown.current && left) element.scrollTop = left.scrollTop;
    shown.current = now;
    const { messages, activeId } = now;
    if (before.view !== now.view || before.inboxTab !== now.inboxTab) {
      element.scrollTop = 0;
      return;
    }
    if (before.messages !== messages) keepTopRow(element, rowHeight, before.messages, messages);
    if (before.activeId !== activeId || before.layout !== now.layout) {
      const wasCovered = activeId === null && coversList(useStore.getState());
      const lookedAt = wasCovered ? before.activeId : activeId;
      const at = messages.findIndex((message) => message.id === lookedAt);
      if (at >= 0) scrollTo(element, at * rowHeight, rowHeight);
    }
  }, [scroller, rowHeight, now]);

  useLayoutEffect(() => {
    const element = scroller.current!;
    return () => {
      left = { shown: shown.current!, scrollTop: element.scrollTop };
    };
  }, [scroller]);
}

/** The row at the top stays there, unless the user is at the start of the list, where new mail should show. */
function keepTopRow(
  element: HTMLElement,
  rowHeight: number,
  before: readonly MessageSummary[],
  messages: readonly MessageSummary[],
): void {
  if (element.scrollTop <= 0) return;
  const top = Math.floor(element.scrollTop / rowHeight);
  const id = before[top]?.id;
  const now = messages[top]?.id === id ? top : messages.findIndex((message) => message.id === id);
  if (now >= 0) element.scrollTop += (now - top) * rowHeight;
}

/** Scrolls no further than it takes to show a row as a whole. */
function scrollTo(element: HTMLElement, start: number, height: number): void {
  const lowest = start + height - element.clientHeight;
  if (element.scrollTop > start) element.scrollTop = start;
  else if (element.scrollTop < lowest) element.scrollTop = lowest;
}
