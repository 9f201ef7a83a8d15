import { useCallback, useEffect, useRef } from "react";
import type { ViewState } from "../store/state";
import { useStore } from "../store/store";
import { viewKey } from "../store/views";
import { useFirstMail } from "./ListEnd";

/** The distance from the end at which older mail is fetched. */
const NEAR_END = 200;

/**
 * A folder with no local messages may have older ones on the server. An empty inbox tab doesn't imply that,
 * and looking for its mail could fetch the whole mailbox.
 */
function isWithoutMail({ view, folders }: ViewState): boolean {
  const shown = Object.values(folders)
    .flat()
    .filter(({ id, role }) =>
      view.kind === "folder" ? id === view.folderId : view.kind === "role" && role === view.role,
    );
  return shown.length > 0 && shown.every(({ totalCount }) => totalCount === 0);
}

/**
 * Fetches older mail when the user nears the end of the list, one request at a time: a tab with little mail
 * never fills the pane, and repeating could fetch the whole mailbox. To get more, the user scrolls again,
 * which works even if there is nothing to scroll.
 */
export function usePaging(scroller: React.RefObject<HTMLElement | null>): void {
  const count = useStore((state) => state.messages.length);
  const loading = useStore((state) => state.listLoading);
  const hasMore = useStore((state) => state.hasMore);
  const older = useStore((state) => state.older);
  const isEmpty = useStore(isWithoutMail);
  const arriving = useFirstMail();
  const shown = useStore(({ view, inboxTab }) => `${viewKey(view)} ${inboxTab}`);
  const fetchedFor = useRef("");

  const fetchNearEnd = useCallback(() => {
    const element = scroller.current;
    const state = useStore.getState();
    if (!element || state.older === "error") return;
    if (element.scrollTop + element.clientHeight < element.scrollHeight - NEAR_END) return;
    // Scrolling during a reload of the list takes effect after the reload.
    if (!state.listLoading) fetchedFor.current = shown;
    else if (state.older !== "loading") fetchedFor.current = "";
    state.loadMore();
  }, [scroller, shown]);

  useEffect(() => {
    const element = scroller.current!;
    const onWheel = ({ deltaY }: WheelEvent) => deltaY > 0 && fetchNearEnd();
    element.addEventListener("scroll", fetchNearEnd, { passive: true });
    element.addEventListener("wheel", onWheel, { passive: true });
    return () => {
      element.removeEventListener("scroll", fetchNearEnd);
      element.removeEventListener("wheel", onWheel);
    };
  }, [scroller, fetchNearEnd]);

  useEffect(() => {
    const mayHaveOlder = count > 0 || (isEmpty && !arriving);
    const isAsked = fetchedFor.current === shown;
    if (mayHaveOlder && !isAsked && !loading && hasMore && older !== "error") fetchNearEnd();
  }, [count, isEmpty, arriving, loading, hasMore, older, shown, fetchNearEnd]);
}
