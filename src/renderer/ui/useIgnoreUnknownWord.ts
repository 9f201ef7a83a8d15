import { type KeyboardEvent, useRef } from "react";
import { isTextField } from "./isTextField";

/** Letters that follow each other within this time belong to one word, as for the library. */
const TYPING_PAUSE_MS = 750;

/**
 * Returns a handler for the keys of a menu. It ignores a typed word that no item begins with. The library would go to an item
 * that begins with a later letter of it, and Enter, after the name of a label that doesn't exist, could report the mail as
 * spam.
 */
export function useIgnoreUnknownWord(itemSelector: string) {
  const typed = useRef({ word: "", until: 0 });
  return (event: KeyboardEvent<HTMLElement>) => {
    const { key, target, timeStamp, currentTarget } = event;
    const begun = timeStamp < typed.current.until ? typed.current.word : "";
    if (key.length !== 1 || isTextField(target) || (key === " " && !begun)) return;
    const word = begun + key.toLowerCase();
    typed.current = { word, until: timeStamp + TYPING_PAUSE_MS };
    // The same letter, pressed again, goes to the next item.
    const isOneLetter = /^(.)\1*$/u.test(word);
    const items = [...currentTarget.querySelectorAll(itemSelector)];
    if (isOneLetter || items.some((item) => item.textContent.toLowerCase().startsWith(word))) return;
    event.preventDefault();
    event.stopPropagation();
    // Takes the focus from the item, so that Enter presses nothing.
    if (key !== " ") currentTarget.focus();
  };
}
