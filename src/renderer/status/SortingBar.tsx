import { useT } from "../i18n/useT";
import { useStore } from "../store/store";
import { ProgressBar } from "../ui/ProgressBar";
import { sortingPercent } from "./sortingPercent";

/** Shows the progress of an account's first sorting while it runs in the background. */
export function SortingBar() {
  const t = useT();
  const sorting = useStore((state) => state.sorting);
  // `screen` means that `SortingScreen` shows the progress instead.
  if (!sorting || sorting.screen || (sorting.phase !== "sorting" && sorting.phase !== "waiting")) return null;
  const pct = sorting.phase === "sorting" && sorting.total > 0 ? sortingPercent(sorting) : null;
  return (
    <div className="flex flex-col gap-1.5 px-1 py-1 text-xs text-muted">
      {pct === null ? t("sorting.sidebarWaiting") : t("sorting.sidebar", { pct })}
      <ProgressBar value={pct} label={t("sorting.title")} />
    </div>
  );
}
