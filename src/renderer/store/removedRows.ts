import type { MessageSummary } from "../../common/records/messages";

const REMEMBERED_MS = 60_000;

/** When actions took rows out of the list: a load that began earlier must not bring them back. */
const removedAt = new Map<string, number>();

export function markRemoved(ids: readonly string[]): void {
  const now = Date.now();
  for (const [id, at] of removedAt) {
    if (at < now - REMEMBERED_MS) removedAt.delete(id);
  }
  for (const id of ids) removedAt.set(id, now);
}

export function withoutRemovedSince(time: number, rows: readonly MessageSummary[]): MessageSummary[] {
  return rows.filter(({ id }) => (removedAt.get(id) ?? 0) < time);
}

/** After a refused action its rows may come back at once. */
export function forgetRemoved(): void {
  removedAt.clear();
}
