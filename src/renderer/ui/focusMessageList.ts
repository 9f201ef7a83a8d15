/** Returns the focus to the list after a menu or dialog. */
export function focusMessageList(): void {
  document.querySelector<HTMLElement>("[data-message-list]")?.focus({ preventScroll: true });
}
