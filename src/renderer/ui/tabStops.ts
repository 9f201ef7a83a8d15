const CONTROLS = "a[href], button, input, select, textarea, summary, [tabindex], [contenteditable=true]";

export const canFocus = (control: HTMLElement) =>
  control.tabIndex >= 0 && !control.matches(":disabled, [inert] *") && control.checkVisibility();

/** What the Tab key stops at inside an element, in its order. */
export const tabStops = (area: Element) => [...area.querySelectorAll<HTMLElement>(CONTROLS)].filter(canFocus);

/** Whether Tab, or Shift+Tab, would lead out of an element that has the focus. */
export function leadsOut({ key, shiftKey }: KeyboardEvent, area: Element): boolean {
  if (key !== "Tab" || !area.contains(document.activeElement)) return false;
  const edge = tabStops(area).at(shiftKey ? 0 : -1);
  return !edge || edge === document.activeElement;
}
