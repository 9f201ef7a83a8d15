import { type RefCallback, type RefObject, useCallback, useLayoutEffect, useRef, useState } from "react";
import { focusedElement, rememberFocus, restoreFocus } from "./focusMemory";

interface ReturnFocus {
  panel: RefObject<HTMLElement | null>;
  /** Put this on the panel. */
  attachPanel: RefCallback<HTMLElement>;
}

/**
 * Restores the focus when the calling panel closes. Base UI would also take it from
 * another panel that opens in this one's place.
 *
 * `toKeyboard`: restore only keyboard focus. After a mouse click, keys keep going to the page.
 */
export function useReturnFocus({ toKeyboard = false } = {}): ReturnFocus {
  const [before] = useState(() => {
    const focused = focusedElement();
    return toKeyboard && !focused?.matches(":focus-visible") ? null : focused;
  });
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
        if (!closed?.isConnected) restoreFocus(closed, before);
      });
    },
    [before],
  );
  return { panel, attachPanel };
}
