/** Two presses further apart are both meant. */
const DOUBLE_PRESS_MS = 250;

/** When Enter or the space bar was pressed, if no other key has been pressed since. */
let pressedAt = Number.NEGATIVE_INFINITY;

/** Whether a key has been pressed since the window got the focus. */
let isPressedHere = false;

/** Ignores presses and repetitions of keys that the user hasn't meant. */
export function ignoreStrayKeys(): void {
  window.addEventListener("keydown", ignoreStrayEnter, true);
  window.addEventListener("blur", () => (isPressedHere = false));
  window.addEventListener("keydown", ignoreKeyFromElsewhere, true);
}

/**
 * The second of two quick presses must not confirm the warning that the first has opened, such as "Empty Trash?". While Enter
 * is held down, the browser would press the button, or send the form, again and again.
 */
function ignoreStrayEnter(event: KeyboardEvent): void {
  const { key, repeat, timeStamp } = event;
  const target = event.target as Element;
  const isPress = key === "Enter" || key === " ";
  const isSecond =
    isPress && timeStamp - pressedAt < DOUBLE_PRESS_MS && target.matches("[aria-modal] [data-danger]");
  const isHeld = repeat && key === "Enter" && !target.matches("textarea, [contenteditable=true]");
  pressedAt = isPress ? timeStamp : Number.NEGATIVE_INFINITY;
  if (!isSecond && !isHeld) return;
  event.preventDefault();
  event.stopPropagation();
}

/** Under Wayland, KDE can repeat a key here that was pressed in another program, such as the "c" of Ctrl+C. */
function ignoreKeyFromElsewhere(event: KeyboardEvent): void {
  isPressedHere ||= !event.repeat;
  if (!isPressedHere) event.preventDefault();
}
