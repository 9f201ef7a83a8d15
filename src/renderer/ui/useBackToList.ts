import { useEffect, useRef } from "react";
import { focusMessageList } from "./focusMessageList";

/** For what leaves the mail screen under the keyboard: the list has the focus then, and not nobody. */
export function useBackToList(): void {
  const isThere = useRef(false);
  useEffect(() => {
    isThere.current = true;
    return () => {
      isThere.current = false;
      requestAnimationFrame(() => {
        // React's strict mode also ends effects and starts them again.
        if (!isThere.current && document.activeElement === document.body) focusMessageList();
      });
    };
  }, []);
}
