const CONTROLS = "a[href], button, input, select, textarea, summary, [tabindex], [contenteditable=true]";

export const canFocus = (control: HTMLElement) =>
  control.tabIndex >= 0 && !control.matches(":disabled, [inert] *") && control.checkVisibility();

/** The tab stops inside an element, in order. */
export const tabStops = (area: Element) => [...area.querySelectorAll<HTMLElement>(CONTROLS)].filter(canFocus);

/** Makes one of several controls the only tab stop, such as the chosen option of a group. */
export function setTabStop(controls: readonly HTMLElement[], stop: HTMLElement | undefined): void {
  for (const control of controls) control.tabIndex = control === stop ? 0 : -1;
}

/** Whether Tab or Shift+Tab would move the focus out of an element. */
export function isTabbingOut({ key, shiftKey }: KeyboardEvent, area: Element): boolean {
  if (key !== "Tab" || !area.contains(document.activeElement)) return false;
  const edge = tabStops(area).at(shiftKey ? 0 : -1);
  return !edge || edge === document.activeElement;
}
