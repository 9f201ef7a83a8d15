import { useCallback, useEffect } from "react";
import { useStore } from "../store/store";

/** How near the end older mail is fetched. */
const NEAR_END = 200;

/** Fetches older mail when the end comes near, and until the pane is full. */
export function usePaging(scroller: React.RefObject<HTMLElement | null>): void {
  const count = useStore((state) => state.messages.length);
  const loading = useStore((state) => state.listLoading);
  const hasMore = useStore((state) => state.hasMore);
  const older = useStore((state) => state.older);

  const fetchNearEnd = useCallback(() => {
    const element = scroller.current;
    const state = useStore.getState();
    if (!element || state.older === "error") return;
    if (element.scrollTop + element.clientHeight >= element.scrollHeight - NEAR_END) state.loadMore();
  }, [scroller]);

  useEffect(() => {
    const element = scroller.current!;
    element.addEventListener("scroll", fetchNearEnd, { passive: true });
    return () => element.removeEventListener("scroll", fetchNearEnd);
  }, [scroller, fetchNearEnd]);

  useEffect(() => {
    if (count > 0 && !loading && hasMore && older !== "error") fetchNearEnd();
  }, [count, loading, hasMore, older, fetchNearEnd]);
}
