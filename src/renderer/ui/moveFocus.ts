/** Moves the focus to the next or previous item of a list or grid, wrapping around. Returns false for other keys. */
export function moveFocus(list: Element, itemSelector: string, key: string): boolean {
  const choices = [...list.querySelectorAll<HTMLElement>(itemSelector)];
  if (choices.length === 0) return false;
  const at = choices.indexOf(document.activeElement as HTMLElement);
  const next = (at + 1) % choices.length;
  const previous = at <= 0 ? choices.length - 1 : at - 1;
  const target = {
    ArrowDown: next,
    ArrowRight: next,
    ArrowUp: previous,
    ArrowLeft: previous,
    Home: 0,
    End: choices.length - 1,
  }[key];
  if (target === undefined) return false;
  choices[target]!.focus();
  return true;
}
