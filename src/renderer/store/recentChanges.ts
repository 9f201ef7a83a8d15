import type { MessageSummary } from "../../common/records/messages";
import type { MessageFlagPatch } from "../../common/records/requests";

const REMEMBERED_MS = 600_000;

interface Change {
  at: number;
  /** Absent: the row was taken out of the list. */
  flags?: MessageFlagPatch;
}

/** Recent changes to rows, so that a load that began earlier doesn't revert them on screen. */
const changes = new Map<string, Change>();

function remember(ids: readonly string[], flags?: MessageFlagPatch): void {
  const at = Date.now();
  for (const [id, old] of changes) {
    if (old.at < at - REMEMBERED_MS) changes.delete(id);
  }
  for (const id of ids) changes.set(id, { at, flags: flags && { ...changes.get(id)?.flags, ...flags } });
}

/** Remembers that rows were taken out of the list, so that a load that began earlier leaves them out. */
export const markRemoved = (ids: readonly string[]) => remember(ids);

export const rememberFlags = (ids: readonly string[], flags: MessageFlagPatch) => remember(ids, flags);

/** Applies all changes since `time` to the rows of a load that began then, and all removals since `removedSince`. */
export function withChangesSince(time: number, rows: readonly MessageSummary[], removedSince = time) {
  return rows.flatMap((row) => {
    const change = changes.get(row.id);
    if (!change || change.at < (change.flags ? time : removedSince)) return row;
    return change.flags ? { ...row, flags: { ...row.flags, ...change.flags } } : [];
  });
}

/** Called after a refused action, and before Undo or a new search, so that rows can come back immediately. */
export function forgetChanges(): void {
  changes.clear();
}
