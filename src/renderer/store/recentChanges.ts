import type { MessageSummary } from "../../common/records/messages";
import type { FlagPatch } from "../../common/records/requests";

const REMEMBERED_MS = 60_000;

interface Change {
  at: number;
  /** Absent: the row was taken out of the list. */
  flags?: FlagPatch;
}

/** What actions did to rows: a load that began earlier must not undo it on screen. */
const changes = new Map<string, Change>();

function remember(ids: readonly string[], flags?: FlagPatch): void {
  const at = Date.now();
  for (const [id, old] of changes) {
    if (old.at < at - REMEMBERED_MS) changes.delete(id);
  }
  for (const id of ids) changes.set(id, { at, flags: flags && { ...changes.get(id)?.flags, ...flags } });
}

export const markRemoved = (ids: readonly string[]) => remember(ids);

export const markFlags = (ids: readonly string[], flags: FlagPatch) => remember(ids, flags);

/** The rows of a load that began at this time, as they are after all that was done since. */
export function withChangesSince(time: number, rows: readonly MessageSummary[]): MessageSummary[] {
  return rows.flatMap((row) => {
    const change = changes.get(row.id);
    if (!change || change.at < time) return row;
    return change.flags ? { ...row, flags: { ...row.flags, ...change.flags } } : [];
  });
}

/** After a refused action its rows may come back at once. */
export function forgetChanges(): void {
  changes.clear();
}
