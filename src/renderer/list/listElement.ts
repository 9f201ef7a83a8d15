const listElement = () => document.querySelector<HTMLElement>("[data-message-list]");

/** Gives the keyboard back to the list after a menu or dialog. */
export function focusMessageList(): void {
  listElement()?.focus({ preventScroll: true });
}

/** Whether the open message has the list's place: in small windows, and where the list is shown alone. */
export function isListCovered(): boolean {
  return !listElement()?.offsetParent;
}
