/** Moves the focus to the next or previous item of a list, wrapping around. Returns false for other keys. */
export function moveFocus(list: Element, itemSelector: string, key: string): boolean {
  const choices = [...list.querySelectorAll<HTMLElement>(itemSelector)];
  if (choices.length === 0) return false;
  const at = choices.indexOf(document.activeElement as HTMLElement);
  const target = {
    ArrowDown: (at + 1) % choices.length,
    ArrowUp: at <= 0 ? choices.length - 1 : at - 1,
    Home: 0,
    End: choices.length - 1,
  }[key];
  if (target === undefined) return false;
  choices[target]!.focus();
  return true;
}
