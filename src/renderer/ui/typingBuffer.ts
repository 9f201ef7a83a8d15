import { isTextField } from "./isTextField";

/** A compose window that takes longer has failed to open. */
const TIMEOUT_MS = 5000;

let keys: string[] = [];
/** True while buffered keys are about to be replayed; new keys must queue behind them. */
let isReplaying = false;
let discardTimer: ReturnType<typeof setTimeout> | undefined;

/**
 * Buffers typing while a compose window is opening. People start typing right after "Compose", and as
 * shortcuts of the mail screen, the letters of "Erik" would archive and answer mail.
 */
export function bufferTyping(): void {
  discardTyping();
  window.addEventListener("keydown", bufferKey, true);
  discardTimer = setTimeout(discardTyping, TIMEOUT_MS);
}

/** Discards the buffered keys when no field will open for them. */
export function discardTyping(): void {
  clearTimeout(discardTimer);
  window.removeEventListener("keydown", bufferKey, true);
  keys = [];
  isReplaying = false;
}

/** Replays the buffered keys. Call this once a field of the compose window has the focus. */
export function replayTyping(): void {
  isReplaying = true;
  // The editor places its cursor after it has got the focus.
  setTimeout(async () => {
    const typed = keys;
    discardTyping();
    for (const key of typed) {
      type(key);
      // Let the field process each key before the next.
      await null;
    }
  });
}

/** Simulates a key press, so that the field can handle it, e.g. by turning the text before it into a recipient. */
function type(key: string): void {
  const field = document.activeElement;
  if (!field || !isTextField(field)) return;
  const isText = field.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
  if (isText && key.length === 1) document.execCommand("insertText", false, key);
}

function bufferKey(event: KeyboardEvent): void {
  const { key, ctrlKey, metaKey, altKey, repeat, target } = event;
  if (altKey || (isTextField(target) && !isReplaying)) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  // The key that opened the window may still be held down.
  if (repeat) return;
  // Ctrl+A was meant for the letter, too, not for the list of mail.
  if (ctrlKey || metaKey) return;
  if (key === "Backspace") keys.pop();
  else if (key.length === 1 || key === "Enter") keys.push(key);
}
