/** Whether the user is in a field: what opens now would get their next letters. */
export const isWriting = (): boolean =>
  document.activeElement?.matches("input, textarea, select, [contenteditable=true]") === true;
