import type { KeyboardEvent } from "react";

/** For a form within a page: Escape closes the form, or does nothing, but never closes the page. */
export const onEscape =
  (close = () => {}) =>
  (event: KeyboardEvent): void => {
    if (event.key !== "Escape") return;
    event.stopPropagation();
    close();
  };
