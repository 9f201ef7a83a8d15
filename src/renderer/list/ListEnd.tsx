import { useT } from "../i18n/useT";
import { shownRows } from "../store/loading";
import { useStore } from "../store/store";
import { Spinner } from "../ui/Spinner";

/** Whether an account is still fetching its first mail, so it's too early to say that there is none. */
export const useIsFirstSync = () =>
  useStore(({ syncStatus }) =>
    Object.values(syncStatus).some(({ syncing, lastSyncAt }) => syncing && !lastSyncAt),
  );

export function ListEnd() {
  const t = useT();
  const loading = useStore((state) => state.listLoading);
  const older = useStore((state) => state.olderMailState);
  const hasMore = useStore((state) => state.hasMore);
  const empty = useStore((state) => shownRows(state).length === 0);
  const isFirstSync = useIsFirstSync();
  const isSearchView = useStore(({ view }) => view.kind === "search");
  const isPaged = useStore(({ view }) => ["folder", "role", "label"].includes(view.kind));
  const retry = () => {
    useStore.setState({ olderMailState: "idle" });
    useStore.getState().loadMore();
  };
  const lineClass = "flex items-center justify-center gap-2 py-4 text-xs text-muted";
  // No spinner while existing rows are being refreshed.
  if ((loading && (empty || older === "loading")) || (isFirstSync && empty)) {
    return (
      <div className={lineClass}>
        <Spinner />
        {t(older === "loading" ? "list.loadingOlder" : "common.loading")}
      </div>
    );
  }
  if (older === "error") {
    return (
      <div className={lineClass}>
        {t("list.olderError")}
        <button type="button" onClick={retry} className="font-medium text-accent hover:underline">
          {t("list.retry")}
        </button>
      </div>
    );
  }
  if (isSearchView && hasMore && !empty) return <div className={lineClass}>{t("list.newestMatches")}</div>;
  return !hasMore && !empty && isPaged ? <div className={lineClass}>{t("list.noOlder")}</div> : null;
}
