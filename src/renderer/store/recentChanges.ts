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

/** Remembers new flags or, without any, that the rows were taken out of the list. */
export function rememberChange(ids: readonly string[], flags?: MessageFlagPatch): void {
  const at = performance.now();
  for (const [id, old] of changes) {
    if (old.at < at - REMEMBERED_MS) changes.delete(id);
  }
  for (const id of ids) changes.set(id, { at, flags: flags && { ...changes.get(id)?.flags, ...flags } });
}

/** Applies all changes since `time` to the rows of a load that began then. */
export function withChangesSince(time: number, rows: readonly MessageSummary[]) {
  return rows.flatMap((row) => {
    const change = changes.get(row.id);
    if (!change || change.at < time) return row;
    return change.flags ? { ...row, flags: { ...row.flags, ...change.flags } } : [];
  });
}
