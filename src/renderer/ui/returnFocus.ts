import { type RefObject, useCallback, useLayoutEffect, useRef, useState } from "react";

/** For each panel, what had the focus before it. */
const places = new WeakMap<Element, Element | null>();

/** For what has gone, what took its place. */
const heirs = new WeakMap<Element, Element>();

export const inheritPlace = (gone: Element, heir: Element): void => void heirs.set(gone, heir);

/** The panel that came last. */
let latest: Element | null = null;

export function keepPlace(panel: Element, before: Element | null): void {
  places.set(panel, before);
  latest = panel;
}

/** What has the focus; a button that is pressed and switched off loses it, and then its panel counts. */
function focusedPlace(): Element | null {
  const { activeElement, body } = document;
  return activeElement === body && latest?.isConnected ? latest : activeElement;
}

/** Where the focus was before; if that has gone meanwhile, what took its place, or where it was before its panel. */
function standing(before: Element | null): Element | null {
  let place = before;
  while (place && !place.isConnected) {
    let panel: Element | null = place;
    while (panel && !places.has(panel)) panel = panel.parentElement;
    place = heirs.get(place) ?? (panel && places.get(panel)!);
  }
  return place;
}

/** Where the focus goes when a panel goes; nowhere if it has left the panel already. */
export function returnPlace(panel: Element | null, before: Element | null): HTMLElement | false {
  const focused = document.activeElement;
  const isLost = !focused || focused === document.body || panel?.contains(focused);
  const place = standing(before);
  return isLost && place instanceof HTMLElement && place !== document.body ? place : false;
}

/**
 * Gives the focus back when the calling panel goes. The library decides that before what takes the panel's place has the
 * focus, and would take it away again. Returns the panel, and the ref to put on it.
 *
 * `toKeyboard`: only to what the keyboard was on. After a click, the keys go on belonging to the page.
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
        // React's strict mode also ends effects and starts them again, and the panel stays.
        if (gone?.isConnected) return;
        const place = returnPlace(gone, before);
        if (place) place.focus({ preventScroll: true });
      });
    },
    [before],
  );
  return [panel, hold];
}
