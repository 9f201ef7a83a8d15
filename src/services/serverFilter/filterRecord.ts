import type { BlockEntry } from "../../common/records/blocking";
import type { SieveOutcome } from "./syncSieve";

/** How the last push to an account's server ended. */
export interface FilterRecord extends SieveOutcome {
  /**
   * We don't know whether the server holds a filter: the program quit during a push, or the server no longer lets us
   * look. Push again.
   */
  begun?: boolean;
  /** The folder that the stored rule moves mail to. */
  trash?: string | undefined;
}

export const NO_RECORD: FilterRecord = { state: "none", reason: null, patterns: [] };

/** Whether the server holds our filter. "unknown" after an error, since only its response may have been lost. */
export function filterPresence({ state, begun }: FilterRecord): "no" | "yes" | "unknown" {
  if (state === "error" || begun) return "unknown";
  // "local": the server has our script, but the user's own filters keep it from being used or updated.
  return state === "server" || state === "local" ? "yes" : "no";
}

/** Whether the server's filter differs from the user's list, or may do so. */
export function needsPush(record: FilterRecord, patterns: readonly string[], trash?: string): boolean {
  if (filterPresence(record) === "unknown") return true;
  if (record.state === "unsupported") return false;
  return !isSameSet(record.patterns, patterns) || (patterns.length > 0 && record.trash !== trash);
}

/** The record to store after a push of `entries`. */
export function recordAfterPush(
  before: FilterRecord,
  outcome: SieveOutcome,
  entries: readonly BlockEntry[],
  trash: string,
): FilterRecord {
  const isRefused = outcome.state === "unsupported";
  return {
    ...outcome,
    // Don't ask this server again until the list changes.
    patterns: isRefused ? entries.map(({ pattern }) => pattern) : outcome.patterns,
    trash: outcome.patterns.length > 0 ? trash : before.trash,
    ...(isRefused && filterPresence(before) !== "no" && { begun: true }),
  };
}

const isSameSet = (a: readonly string[], b: readonly string[]) =>
  [...a].sort().join(",") === [...b].sort().join(",");
