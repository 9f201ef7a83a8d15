import { focusMessageList } from "./focusMessageList";

/** For each panel, the element that had the focus before it opened. */
const focusedBefore = new WeakMap<Element, Element | null>();

/** For each removed element, its replacement. */
const replacements = new WeakMap<Element, Element>();

let newestPanel: Element | null = null;

/** Call this when a panel opens, with the element that had the focus until then. */
export function rememberFocus(panel: Element, before: Element | null): void {
  focusedBefore.set(panel, before);
  newestPanel = panel;
  // A text editor is taken out of its letter before the letter closes.
  const letter = before?.parentElement?.closest("[data-letter]");
  if (before && letter) recordReplacement(before, letter);
}

/** Whatever would return the focus to the removed element gives it to the replacement. */
export function recordReplacement(removed: Element, replacement: Element): void {
  replacements.set(removed, replacement);
}

/**
 * The focused element. If nothing has the focus, the newest open panel: the pressed button was probably
 * disabled and lost it.
 */
export function focusedElement(): Element | null {
  const { activeElement, body } = document;
  return activeElement === body && newestPanel?.isConnected ? newestPanel : activeElement;
}

/**
 * Call this when a panel closes, with the element that had the focus before it opened. If there is none, the list gets
 * it, or a screen reader would keep the keys. Does nothing if the focus has already moved elsewhere.
 */
export function restoreFocus(
  panel: Element | null,
  before: Element | null,
  options: FocusOptions = { preventScroll: true },
): void {
  const focused = document.activeElement;
  const isLost = !focused || focused === document.body || panel?.contains(focused);
  if (!isLost) return;
  // The text cursor of a closed letter would go on to the next notice, and take a screen reader along.
  if (!String(getSelection())) getSelection()?.removeAllRanges();
  const target = survivor(before);
  if (target instanceof HTMLElement && target !== document.body) target.focus(options);
  else focusMessageList();
}

/** The element itself or, if it was removed, its replacement or the element focused before its panel. */
function survivor(element: Element | null): Element | null {
  let target = element;
  while (target && !target.isConnected) target = replacements.get(target) ?? focusedBeforePanelOf(target);
  return target;
}

function focusedBeforePanelOf(element: Element): Element | null {
  let panel: Element | null = element;
  while (panel && !focusedBefore.has(panel)) panel = panel.parentElement;
  return panel && focusedBefore.get(panel)!;
}
