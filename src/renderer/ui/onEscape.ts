import type { KeyboardEvent } from "react";

/** For a form within a page: Escape closes the form, but never the page. */
export const onEscape =
  (close: () => void) =>
  (event: KeyboardEvent): void => {
    if (event.key !== "Escape") return;
    event.stopPropagation();
    close();
  };

/** For a form that only its buttons close. */
export const ignoreEscape = onEscape(() => {});
