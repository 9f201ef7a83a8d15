import { useEffect } from "react";
import { useT } from "../i18n/useT";
import { triState } from "../store/selection";
import { useStore } from "../store/store";
import { listTitle } from "./listName";
import { SelectAll } from "./SelectAll";
import { SelectionBar } from "./SelectionBar";

/** The line above the rows: the view's name, or the tools for what is selected. */
export function ListHeader() {
  const t = useT();
  const view = useStore((state) => state.view);
  const labels = useStore((state) => state.labels);
  const messages = useStore((state) => state.messages);
  const selectedIds = useStore((state) => state.selectedIds);
  const hasMore = useStore((state) => state.hasMore);
  const inboxTab = useStore((state) => state.inboxTab);
  const { selectWhere, countScope } = useStore.getState();
  const state = triState(selectedIds, messages);

  // biome-ignore lint/correctness/useExhaustiveDependencies: what is counted depends on the view, its tab and the rows
  useEffect(() => {
    if (state === "all") countScope();
  }, [state, view, inboxTab, messages.length, countScope]);

  return (
    <div className="flex h-9 shrink-0 items-center pr-2 pl-5.25">
      <SelectAll
        state={state}
        disabled={messages.length === 0}
        onToggle={() => selectWhere(state === "all" ? "none" : "all")}
        onPick={selectWhere}
      />
      {selectedIds.length > 0 ? (
        <SelectionBar />
      ) : (
        <>
          <h2 className="min-w-0 truncate text-sm font-semibold">{listTitle(view, labels, t)}</h2>
          <span className="ml-1.5 text-xs text-muted tabular-nums">
            {messages.length}
            {hasMore && messages.length > 0 && "+"}
          </span>
        </>
      )}
    </div>
  );
}
