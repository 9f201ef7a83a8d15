/** Whether the user is in a text field, so that anything opening now would receive their typing. */
export const isWriting = (): boolean =>
  document.activeElement?.matches("input, textarea, select, [contenteditable=true]") === true;
