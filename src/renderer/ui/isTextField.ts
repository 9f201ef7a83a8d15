/** Whether the element itself uses the keys that are pressed in it. */
export const isTextField = (target: EventTarget | null): boolean =>
  target instanceof HTMLElement &&
  (["INPUT", "TEXTAREA", "SELECT"].includes(target.tagName) || target.isContentEditable);

/** Whether the user is in a text field, so that anything opening now would receive their typing. */
export const isTextFieldFocused = (): boolean =>
  document.activeElement?.matches("input, textarea, select, [contenteditable=true]") === true;
