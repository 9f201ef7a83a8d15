import { useEffect } from "react";
import { focusMessageList } from "./focusMessageList";

/** For what leaves the mail screen under the keyboard: the list has the focus then, and not nobody. */
export function useBackToList(): void {
  useEffect(
    () => () => {
      requestAnimationFrame(() => {
        if (document.activeElement === document.body) focusMessageList();
      });
    },
    [],
  );
}
