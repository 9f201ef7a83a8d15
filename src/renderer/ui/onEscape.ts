import type { KeyboardEvent } from "react";

/** For a form within a page: Escape closes that, or nothing, and not the page around it. */
export const onEscape =
  (close = () => {}) =>
  (event: KeyboardEvent): void => {
    if (event.key !== "Escape") return;
    event.stopPropagation();
    close();
  };
