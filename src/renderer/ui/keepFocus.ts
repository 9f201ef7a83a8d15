import type { MouseEvent } from "react";

/** For `onMouseDown`: a click here doesn't take the focus or the selection away from a text. */
export const keepFocus = (event: MouseEvent) => event.preventDefault();
