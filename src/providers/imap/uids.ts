import { chunk } from "../../core/bulk/bulkOps";

/** Servers reject commands longer than about 8 KB. */
const RANGES_BATCH = 500;

/** Mail whose UID is not known yet has a placeholder instead. */
export const isUid = (remoteId: string): boolean => /^\d+$/.test(remoteId);

/** The real UIDs among remote ids, each once. Placeholders never reach the server. */
export function toUids(remoteIds: readonly string[]): number[] {
  return [...new Set(remoteIds.filter(isUid).map(Number))].filter((uid) => uid > 0);
}

/**
 * Formats UIDs as sets such as "1:4,7", one per command. If all UIDs of the folder are given, ranges also
 * span the UIDs of deleted messages.
 */
export function uidSets(uids: readonly number[], folderUids?: readonly number[]): string[] {
  const wanted = new Set(uids);
  const ranges: [first: number, last: number][] = [];
  let before: number | undefined;
  for (const uid of folderUids ?? [...wanted].sort((a, b) => a - b)) {
    const range = ranges.at(-1);
    if (wanted.has(uid)) {
      if (range && range[1] === before && (folderUids || uid === before + 1)) range[1] = uid;
      else ranges.push([uid, uid]);
    }
    before = uid;
  }
  const texts = ranges.map(([first, last]) => (first === last ? `${first}` : `${first}:${last}`));
  return chunk(texts, RANGES_BATCH).map((batch) => batch.join(","));
}
