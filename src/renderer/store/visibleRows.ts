import type { MessageSummary } from "../../common/records/messages";
import { listAfter, listQuery, PAGE_SIZE } from "./listRequests";
import { withChangesSince } from "./recentChanges";
import { reuseUnchangedItems } from "./reuseUnchangedItems";
import type { ViewState } from "./state";
import type { GetStore, SetStore } from "./store";
import { shownCategories } from "./tabs";

/** The range of rows that the list currently renders. */
let visibleRange = { first: 0, end: PAGE_SIZE };

export function setVisibleRange(rows: { first: number; end: number }): void {
  visibleRange = rows;
}

/**
 * The last row that a reload must still list. When the user is further up, new mail may push the end out of the list, or
 * a window that is left open for weeks would list ever more.
 */
export function lastNeededRow(
  { activeId, hasMore }: ViewState,
  listed: readonly MessageSummary[],
): MessageSummary | undefined {
  const openEnd = listed.findIndex(({ id }) => id === activeId) + 1;
  const neededEnd = hasMore ? Math.max(openEnd, visibleRange.end) : listed.length;
  return listed.slice(0, neededEnd).at(-1);
}

/** In a long list, reloads the visible rows before all others. */
export async function refreshVisibleRows(
  set: SetStore,
  get: GetStore,
  isCurrent: () => boolean,
): Promise<void> {
  const startedAt = performance.now();
  const query = listQuery(get().view, shownCategories(get()));
  if (!query || get().messages.length <= 2 * PAGE_SIZE) return;
  const { first, end } = visibleRange;
  const above = get().messages[first - 1];
  const page = await listAfter(query, above, Math.max(1, end - first));
  const { messages, activeId } = get();
  const start = above ? messages.findIndex((row) => row.id === above.id) + 1 : 0;
  const last = messages.findIndex((row) => row.id === page.at(-1)?.id);
  if (!isCurrent() || last < start) return;
  const fresh = withChangesSince(startedAt, page);
  const listed = new Set(fresh.map((row) => row.id));
  const others = (part: MessageSummary[]) => part.filter((row) => !listed.has(row.id));
  const rows = [...others(messages.slice(0, start)), ...fresh, ...others(messages.slice(last + 1))];
  if (activeId === null || rows.some((row) => row.id === activeId)) {
    set({ messages: reuseUnchangedItems(messages, rows) });
  }
}
