import { useLayoutEffect, useRef } from "react";
import type { MessageSummary } from "../../common/records/messages";
import { useStore } from "../store/store";

/** Keeps in view what the user looks at: new mail does not push the rows away, and the open message stays visible. */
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
    if (before.messages !== messages) keepTopRow(element, rowHeight, before.messages, messages);
    if (before.activeId !== activeId || before.layout !== layout) {
      const at = messages.findIndex((message) => message.id === activeId);
      if (at >= 0) scrollTo(element, at * rowHeight, rowHeight);
    }
  }, [scroller, rowHeight, messages, activeId, view, inboxTab, layout]);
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
