import { type RefObject, useCallback, useLayoutEffect, useRef, useState } from "react";

/** For each panel, the element that had the focus before it opened. */
const places = new WeakMap<Element, Element | null>();

/** For each removed element, its replacement. */
const heirs = new WeakMap<Element, Element>();

export const inheritPlace = (gone: Element, heir: Element): void => void heirs.set(gone, heir);

/** The most recently opened panel. */
let latest: Element | null = null;

export function keepPlace(panel: Element, before: Element | null): void {
  places.set(panel, before);
  latest = panel;
}

/**
 * The focused element. A pressed button that is then disabled loses the focus, so its panel counts instead.
 */
function focusedPlace(): Element | null {
  const { activeElement, body } = document;
  return activeElement === body && latest?.isConnected ? latest : activeElement;
}

/** The previously focused element or, if it was removed, its replacement or the one focused before its panel. */
function survivingPlace(before: Element | null): Element | null {
  let place = before;
  while (place && !place.isConnected) {
    let panel: Element | null = place;
    while (panel && !places.has(panel)) panel = panel.parentElement;
    place = heirs.get(place) ?? (panel && places.get(panel)!);
  }
  return place;
}

/** The element to focus when a panel closes; false if the focus has already left the panel. */
export function returnPlace(panel: Element | null, before: Element | null): HTMLElement | false {
  const focused = document.activeElement;
  const isLost = !focused || focused === document.body || panel?.contains(focused);
  const place = survivingPlace(before);
  return isLost && place instanceof HTMLElement && place !== document.body ? place : false;
}

/**
 * Restores the focus when the calling panel closes. The library decides where to restore it before the
 * panel's replacement has the focus, and would then take the focus from it. Returns the panel and the ref to
 * put on it.
 *
 * `toKeyboard`: restore only keyboard focus. After a mouse click, keys keep going to the page.
 */
export function useReturnFocus({
  toKeyboard = false,
} = {}): [RefObject<HTMLElement | null>, (panel: HTMLElement | null) => void] {
  const panel = useRef<HTMLElement | null>(null);
  const [before] = useState(() => {
    const place = focusedPlace();
    return toKeyboard && !place?.matches(":focus-visible") ? null : place;
  });
  const hold = useCallback(
    (element: HTMLElement | null) => {
      panel.current = element;
      if (element) keepPlace(element, before);
    },
    [before],
  );
  useLayoutEffect(
    () => () => {
      const gone = panel.current;
      queueMicrotask(() => {
        // React's strict mode also cleans up and reruns effects while the panel stays mounted.
        if (gone?.isConnected) return;
        const place = returnPlace(gone, before);
        if (place) place.focus({ preventScroll: true });
      });
    },
    [before],
  );
  return [panel, hold];
}
