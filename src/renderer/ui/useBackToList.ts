import { useEffect, useRef } from "react";
import { focusMessageList } from "./focusMessageList";

/** Moves the focus to the list if the calling component unmounts and leaves nothing focused. */
export function useBackToList(): void {
  const isThere = useRef(false);
  useEffect(() => {
    isThere.current = true;
    return () => {
      isThere.current = false;
      requestAnimationFrame(() => {
        // React's strict mode also cleans up and reruns effects.
        if (!isThere.current && document.activeElement === document.body) focusMessageList();
      });
    };
  }, []);
}
