import { type RefCallback, type RefObject, useCallback, useLayoutEffect, useRef, useState } from "react";
import { focusedElement, rememberFocus, restoreFocus } from "./focusMemory";

interface ReturnFocus {
  panel: RefObject<HTMLElement | null>;
  /** Put this on the panel. */
  attachPanel: RefCallback<HTMLElement>;
  /** Call this when the user comes back to a panel that was left open, before it gets the focus. */
  noteFocus: () => void;
}

/**
 * Restores the focus when the calling panel closes. Base UI would also take it from
 * another panel that opens in this one's place.
 *
 * `toKeyboard`: restore only keyboard focus, or focus in a letter. After other mouse clicks, keys keep going to the page.
 */
export function useReturnFocus({ toKeyboard = false } = {}): ReturnFocus {
  const findFocus = () => {
    const focused = focusedElement();
    return toKeyboard && !focused?.matches(":focus-visible, [data-letter] *") ? null : focused;
  };
  const [before] = useState(findFocus);
  const latest = useRef(before);
  const panel = useRef<HTMLElement | null>(null);
  const attachPanel = useCallback(
    (element: HTMLElement | null) => {
      panel.current = element;
      if (element) rememberFocus(element, before);
    },
    [before],
  );
  useLayoutEffect(
    () => () => {
      const closed = panel.current;
      queueMicrotask(() => {
        // React's strict mode also cleans up and reruns effects while the panel stays mounted.
        if (!closed?.isConnected) restoreFocus(closed, latest.current);
      });
    },
    [],
  );
  const noteFocus = () => {
    latest.current = findFocus();
  };
  return { panel, attachPanel, noteFocus };
}
