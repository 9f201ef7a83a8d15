import type { KeyboardEvent } from "react";

/** Whether the user pressed Enter, and not just to confirm a word in an input method. */
export const isEnter = ({ key, nativeEvent }: KeyboardEvent): boolean =>
  key === "Enter" && !nativeEvent.isComposing;
