import { isTextField } from "./isTextField";

/** A card that takes longer has failed to open. */
const LIMIT_MS = 5000;

let typed = "";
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
  typed = "";
  isGiving = false;
}

/** To be called when a field of the compose window has the focus. */
export function giveTyped(): void {
  isGiving = true;
  // The editor places its cursor after it has got the focus.
  setTimeout(() => {
    const text = typed;
    dropTyped();
    // As typing does it, so that the field notices and can undo it.
    if (text && isTextField(document.activeElement)) document.execCommand("insertText", false, text);
  });
}

function hold(event: KeyboardEvent): void {
  const { key, ctrlKey, metaKey, altKey, repeat, target } = event;
  if (ctrlKey || metaKey || altKey || (isTextField(target) && !isGiving)) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  // The key that asked for the window may still be down.
  if (repeat) return;
  if (key === "Backspace") typed = typed.slice(0, -1);
  else if (key.length === 1) typed += key;
}
