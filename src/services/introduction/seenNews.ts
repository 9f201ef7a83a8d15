import type { WhatsNewSeen } from "../../common/records/shell";
import { compareVersions } from "../../common/versions";

const ID_MAX = 64;
const IDS_MAX = 500;

/** Validates a record of seen news from the window or the store; null if it is invalid. */
export function validSeen(value: unknown): WhatsNewSeen | null {
  const { version, ids } = (value ?? {}) as Record<string, unknown>;
  if (typeof version !== "string" || compareVersions(version, "0.0.0") === null) return null;
  const texts = Array.isArray(ids) ? ids.filter((id) => typeof id === "string" && id.length <= ID_MAX) : [];
  return { version, ids: texts };
}

/** The version never goes down, and seen items are forgotten only when there are too many. */
export function mergeSeen(stored: WhatsNewSeen | null, next: WhatsNewSeen): WhatsNewSeen {
  if (!stored) return { ...next, ids: newest(next.ids) };
  const isOlder = compareVersions(next.version, stored.version)! < 0;
  return { version: isOlder ? stored.version : next.version, ids: newest([...stored.ids, ...next.ids]) };
}

const newest = (ids: readonly string[]) => [...new Set(ids)].slice(-IDS_MAX);
