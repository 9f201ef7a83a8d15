import { useCallback, useEffect } from "react";
import type { ViewState } from "../store/state";
import { useStore } from "../store/store";
import { useFirstMail } from "./ListEnd";

/** How near the end older mail is fetched. */
const NEAR_END = 200;

/**
 * A folder without a single message here may have older ones on the server. An empty tab of the inbox says nothing of
 * that kind: looking for its mail could fetch the whole mailbox.
 */
function isWithoutMail({ view, folders }: ViewState): boolean {
  const shown = Object.values(folders)
    .flat()
    .filter(({ id, role }) =>
      view.kind === "folder" ? id === view.folderId : view.kind === "role" && role === view.role,
    );
  return shown.length > 0 && shown.every(({ totalCount }) => totalCount === 0);
}

/** Fetches older mail when the end comes near, and until the pane is full. */
export function usePaging(scroller: React.RefObject<HTMLElement | null>): void {
  const count = useStore((state) => state.messages.length);
  const loading = useStore((state) => state.listLoading);
  const hasMore = useStore((state) => state.hasMore);
  const older = useStore((state) => state.older);
  const isEmpty = useStore(isWithoutMail);
  const arriving = useFirstMail();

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
    const mayHaveOlder = count > 0 || (isEmpty && !arriving);
    if (mayHaveOlder && !loading && hasMore && older !== "error") fetchNearEnd();
  }, [count, isEmpty, arriving, loading, hasMore, older, fetchNearEnd]);
}
