import { useEffect, useRef } from "react";
import { focusMessageList } from "./focusMessageList";

/** Moves the focus to the list if the calling component unmounts and leaves nothing focused. */
export function useFocusListOnUnmount(): void {
  const isMounted = useRef(false);
  useEffect(() => {
    isMounted.current = true;
    return () => {
      isMounted.current = false;
      requestAnimationFrame(() => {
        // React's strict mode also cleans up and reruns effects.
        if (!isMounted.current && document.activeElement === document.body) focusMessageList();
      });
    };
  }, []);
}
