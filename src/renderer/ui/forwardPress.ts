/** Presses in a frame don't reach the page, but its menus close on a press outside them, and it ignores stray clicks. */
export function forwardPress(frame: Element, { x, y }: Pick<MouseEvent, "x" | "y">): void {
  const { left, top } = frame.getBoundingClientRect();
  const press = { bubbles: true, clientX: left + x, clientY: top + y };
  frame.dispatchEvent(new PointerEvent("pointerdown", press));
  frame.dispatchEvent(new MouseEvent("mousedown", press));
}
