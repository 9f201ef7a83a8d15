import { isTextField } from "./isTextField";

/** A card that takes longer has failed to open. */
const LIMIT_MS = 5000;

let keys: string[] = [];
/** What comes now belongs behind it. */
let isGiving = false;
let limit: ReturnType<typeof setTimeout> | undefined;

/**
 * Keeps what is typed while a compose window is on its way. People type on right after "Compose": as keys of the mail
 * screen, the letters of "Erik" would archive and answer mail.
 */
export function holdTyping(): void {
  dropTyped();
  window.addEventListener("keydown", hold, true);
  limit = setTimeout(dropTyped, LIMIT_MS);
}

/** There will be no field for it. */
export function dropTyped(): void {
  clearTimeout(limit);
  window.removeEventListener("keydown", hold, true);
  keys = [];
  isGiving = false;
}

/** To be called when a field of the compose window has the focus. */
export function giveTyped(): void {
  isGiving = true;
  // The editor places its cursor after it has got the focus.
  setTimeout(async () => {
    const typed = keys;
    dropTyped();
    for (const key of typed) {
      type(key);
      // The field takes note of each before the next.
      await null;
    }
  });
}

/** As the keyboard does it: the field can make something else of the key, such as a recipient of the words before it. */
function type(key: string): void {
  const field = document.activeElement;
  if (!field || !isTextField(field)) return;
  const isText = field.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
  if (isText && key.length === 1) document.execCommand("insertText", false, key);
}

function hold(event: KeyboardEvent): void {
  const { key, ctrlKey, metaKey, altKey, repeat, target } = event;
  if (ctrlKey || metaKey || altKey || (isTextField(target) && !isGiving)) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  // The key that asked for the window may still be down.
  if (repeat) return;
  if (key === "Backspace") keys.pop();
  else if (key.length === 1 || key === "Enter") keys.push(key);
}
