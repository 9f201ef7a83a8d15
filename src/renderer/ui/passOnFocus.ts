import { inheritPlace } from "./returnFocus";
import { canFocus, tabStops } from "./tabStops";

interface Gap {
  parent: Node;
  before: Node | null;
}

/** The position that a removed element had; null if it is still there. */
function gapOf(element: Element, changes: readonly MutationRecord[]): Gap | null {
  let gone: Node = element;
  let gap: Gap | null = null;
  for (const { target, previousSibling, removedNodes } of changes) {
    if (![...removedNodes].some((node) => node.contains(gone))) continue;
    gone = target;
    gap = { parent: target, before: previousSibling };
  }
  return gap;
}

/** The control that replaced the element or follows its position, or else the last one before it. */
function heirOf(element: Element, area: Element, changes: readonly MutationRecord[]): HTMLElement | null {
  const gap = gapOf(element, changes);
  if (!gap?.parent.isConnected) return null;
  const { parent, before } = gap;
  const place = before?.isConnected ? before : parent;
  const follows = (control: Element) => {
    const position = place.compareDocumentPosition(control);
    const isInside = (position & Node.DOCUMENT_POSITION_CONTAINED_BY) !== 0;
    return (position & Node.DOCUMENT_POSITION_FOLLOWING) !== 0 && !(isInside && place === before);
  };
  const controls = tabStops(area);
  return controls.find(follows) ?? controls.at(-1) ?? null;
}

/**
 * Keeps the focus inside an area where the user adds and removes rows and forms:
 *
 *     <section ref={passOnFocus}>
 *
 * When the focused element is removed, its replacement gets the focus. A button that is disabled while it is
 * busy gets the focus back afterwards.
 */
export function passOnFocus(area: Element | null): (() => void) | undefined {
  if (!area) return;
  let focused: HTMLElement | null = null;
  let wasOff = false;
  const note = ({ target }: Event) => {
    // Focus outside the area is ignored, so that the element is still remembered while a dialog is open.
    if (!(target instanceof HTMLElement) || !area.contains(target)) return;
    focused = target;
    wasOff = false;
  };
  /** A click elsewhere takes the focus away on purpose. */
  const press = ({ target }: Event) => {
    if (!focused?.contains(target as Node)) focused = null;
  };
  const observer = new MutationObserver((changes) => {
    if (!focused) return;
    const isGone = !focused.isConnected;
    if (isGone) {
      const heir = heirOf(focused, area, changes);
      if (heir) inheritPlace(focused, heir);
      focused = heir;
    } else {
      wasOff ||= focused.matches(":disabled");
      if (!wasOff || !canFocus(focused)) return;
    }
    // Scroll only to a replacement: that of a long form may be above the viewport. When a button is
    // re-enabled, the user may have scrolled elsewhere.
    if (document.activeElement === document.body) focused?.focus({ preventScroll: !isGone });
  });
  document.addEventListener("focusin", note);
  document.addEventListener("pointerdown", press, true);
  observer.observe(area, { childList: true, subtree: true, attributeFilter: ["disabled"] });
  return () => {
    document.removeEventListener("focusin", note);
    document.removeEventListener("pointerdown", press, true);
    observer.disconnect();
  };
}
