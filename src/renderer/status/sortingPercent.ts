import type { SortingState } from "../../common/records/categories";

/** The old mail has been sorted into the inbox tabs, and the user hasn't closed the result yet. */
export function isSortingFinished({ phase, summary }: SortingState): boolean {
  return phase === "done" && summary !== null;
}

export function sortingPercent(sorting: SortingState): number {
  if (sorting.total > 0) return Math.min(100, Math.round((sorting.done / sorting.total) * 100));
  return isSortingFinished(sorting) ? 100 : 0;
}
