import { useCallback, useEffect, useRef } from "react";
import type { ViewState } from "../store/state";
import { useStore } from "../store/store";
import { listKey } from "../store/views";
import { useIsFirstSync } from "./ListEnd";

/** The distance from the end, in pixels, at which older mail is loaded. */
const NEAR_END = 200;

/**
 * A folder with no local messages may have older ones on the server. An empty inbox tab doesn't imply that,
 * and looking for its mail could fetch the whole mailbox.
 */
function isWithoutMail({ view, folders }: ViewState): boolean {
  const list = Object.values(folders)
    .flat()
    .filter(({ id, role }) =>
      view.kind === "folder" ? id === view.folderId : view.kind === "role" && role === view.role,
    );
  return list.length > 0 && list.every(({ totalCount }) => totalCount === 0);
}

/**
 * Loads older mail when the user nears the end of the list, once per scroll. A list that doesn't fill the pane
 * loads older mail once without a scroll. In a tab with little mail, repeating that could fetch the whole mailbox.
 * To get more, the user turns the mouse wheel, which works even when there is nothing to scroll.
 */
export function usePaging(scroller: React.RefObject<HTMLElement | null>): void {
  const count = useStore((state) => state.messages.length);
  const loading = useStore((state) => state.listLoading);
  const hasMore = useStore((state) => state.hasMore);
  const older = useStore((state) => state.olderMailState);
  const isEmpty = useStore(isWithoutMail);
  const isFirstSync = useIsFirstSync();
  const key = useStore(listKey);
  /** The list that has had its load without a scroll. */
  const autoLoadedList = useRef("");

  const loadNearEnd = useCallback(() => {
    const { olderMailState, listLoading, loadMore } = useStore.getState();
    if (olderMailState === "error" || listLoading || !isNearEnd(scroller.current)) return;
    autoLoadedList.current = key;
    void loadMore();
  }, [scroller, key]);

  useEffect(() => {
    const element = scroller.current!;
    const onWheel = ({ deltaY }: WheelEvent) => deltaY > 0 && loadNearEnd();
    element.addEventListener("scroll", loadNearEnd, { passive: true });
    element.addEventListener("wheel", onWheel, { passive: true });
    return () => {
      element.removeEventListener("scroll", loadNearEnd);
      element.removeEventListener("wheel", onWheel);
    };
  }, [scroller, loadNearEnd]);

  useEffect(() => {
    const mayHaveOlder = count > 0 || (isEmpty && !isFirstSync);
    const wasAutoLoaded = autoLoadedList.current === key;
    if (mayHaveOlder && !wasAutoLoaded && !loading && hasMore && older !== "error") loadNearEnd();
  }, [count, isEmpty, isFirstSync, loading, hasMore, older, key, loadNearEnd]);
}

function isNearEnd(element: HTMLElement | null): boolean {
  return element !== null && element.scrollTop + element.clientHeight >= element.scrollHeight - NEAR_END;
}
