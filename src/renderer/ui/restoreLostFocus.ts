import { recordReplacement } from "./focusMemory";
import { canFocus, tabStops } from "./tabStops";

/**
 * Keeps the focus inside an area where the user adds and removes rows and forms:
 *
 *     <section ref={restoreLostFocus}>
 *
 * When the focused element is removed, its replacement gets the focus. A button that is disabled while it is
 * busy gets the focus back afterwards.
 */
export function restoreLostFocus(area: Element | null): (() => void) | undefined {
  if (!area) return;
  let focused: HTMLElement | null = null;
  let wasDisabled = false;
  const rememberFocused = ({ target }: Event) => {
    // Focus outside the area is ignored, so that the element is still remembered while a dialog is open.
    if (!(target instanceof HTMLElement) || !area.contains(target)) return;
    focused = target;
    wasDisabled = false;
  };
  /** A click elsewhere takes the focus away on purpose. */
  const onPress = ({ target }: Event) => {
    if (!focused?.contains(target as Node)) focused = null;
  };
  const observer = new MutationObserver((changes) => {
    if (!focused) return;
    const isGone = !focused.isConnected;
    if (isGone) {
      const replacement = replacementFor(focused, area, changes);
      if (replacement) recordReplacement(focused, replacement);
      focused = replacement;
    } else {
      wasDisabled ||= focused.matches(":disabled");
      if (!wasDisabled || !canFocus(focused)) return;
    }
    // Scroll only to a replacement: that of a long form may be above the viewport. When a button is
    // re-enabled, the user may have scrolled elsewhere.
    if (document.activeElement === document.body) focused?.focus({ preventScroll: !isGone });
  });
  document.addEventListener("focusin", rememberFocused);
  document.addEventListener("pointerdown", onPress, true);
  observer.observe(area, { childList: true, subtree: true, attributeFilter: ["disabled"] });
  return () => {
    document.removeEventListener("focusin", rememberFocused);
    document.removeEventListener("pointerdown", onPress, true);
    observer.disconnect();
  };
}

/** The control that follows the removed element's position, or else the last one before it. */
function replacementFor(
  removed: Element,
  area: Element,
  changes: readonly MutationRecord[],
): HTMLElement | null {
  const position = previousPosition(removed, changes);
  if (!position?.parent.isConnected) return null;
  const { parent, previousSibling } = position;
  const start = previousSibling?.isConnected ? previousSibling : parent;
  const follows = (control: Element) =>
    (start.compareDocumentPosition(control) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0 &&
    !(start === previousSibling && start.contains(control));
  const controls = tabStops(area);
  return controls.find(follows) ?? controls.at(-1) ?? null;
}

/** Where a removed element was. If its surroundings were removed with it, their position counts. */
function previousPosition(
  removed: Element,
  changes: readonly MutationRecord[],
): { parent: Node; previousSibling: Node | null } | null {
  let outermost: Node = removed;
  let position = null;
  for (const { target, previousSibling, removedNodes } of changes) {
    if (![...removedNodes].some((node) => node.contains(outermost))) continue;
    outermost = target;
    position = { parent: target, previousSibling };
  }
  return position;
}
