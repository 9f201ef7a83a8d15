import { type CategoryCounts, type HeaderMap, isInboxCategory } from "../../common/records/categories";
import { nowIso } from "../ids";
import type { MailDb } from "../mailDb";
import { bool, num, type Row, str } from "../store/rows";
import { zeroCategoryCounts } from "./categoryCounts";
import { IS_UNDECIDED } from "./categorySource";
import { type CategoryBatchContext, toCategoryFields } from "./categoryStore";
import { readStoredHeaders } from "./headers";

/** The result of an account's first sorting. Its presence means that the sorting is done. */
interface SortMarker {
  at: string;
  total: number;
  counts: CategoryCounts;
}

interface SortOptions {
  chunk?: number;
  fetchHeaders?: (folderId: string, remoteIds: string[]) => Promise<Map<string, HeaderMap>>;
  /** Awaited after each chunk. */
  pause?: () => Promise<unknown>;
  cancelled?: () => boolean;
  onProgress?: (progress: { done: number; total: number; counts: CategoryCounts }) => void;
}

const CHUNK = 500;
const SORT_BATCH_MIN = 5;

const sortedKey = (accountId: string) => `inboxSorted:${accountId}`;
export const sortedMarker = (store: MailDb, accountId: string) =>
  store.getKv<SortMarker | null>(sortedKey(accountId), null);

export const clearSortedMarker = (store: MailDb, accountId: string) => store.deleteKv(sortedKey(accountId));

/**
 * Sorts the mail that an account already has, with full headers where available. Mail that arrives meanwhile
 * is sorted on arrival. Returns null when cancelled.
 */
export async function sortAccount(
  store: MailDb,
  accountId: string,
  options: SortOptions = {},
): Promise<SortMarker | null> {
  const { chunk = CHUNK, pause, cancelled, onProgress } = options;
  const range = store
    .stmt(
      "SELECT MIN(rowid) AS first, MAX(rowid) AS last, COUNT(*) AS total FROM messages WHERE account_id = ?",
    )
    .get(accountId);
  const [last, total] = [num(range?.last), num(range?.total)];
  const counts = zeroCategoryCounts();
  let done = 0;
  let cursor = num(range?.first) - 1;
  const report = () => onProgress?.({ done, total: Math.max(total, done), counts: { ...counts } });

  report();
  await store.cats.warmUp();
  await store.risk.warmUp();
  for (;;) {
    if (cancelled?.()) return null;
    // Undecided mail has no tab yet, or only one that was guessed without its headers.
    const rows = store
      .stmt(
        `SELECT m.rowid, m.id, m.folder_id, m.remote_id, m.thread_id, m.from_json, m.subject, m.flagged,
           m.answered, m.category, m.risk_level, m.${IS_UNDECIDED} AS undecided, b.headers_json
         FROM messages m NOT INDEXED LEFT JOIN message_bodies b ON b.message_id = m.id AND m.${IS_UNDECIDED}
         WHERE m.account_id = ? AND m.rowid > ? AND m.rowid <= ? ORDER BY m.rowid LIMIT ?`,
      )
      .all(accountId, cursor, last, Math.max(1, Math.floor(chunk)));
    if (rows.length === 0) break;
    await sortRows(store, rows, options, counts);
    done += rows.length;
    cursor = num(rows.at(-1)?.rowid);
    report();
    await pause?.();
  }
  const marker = { at: nowIso(), total: done, counts };
  store.setKv(sortedKey(accountId), marker);
  return marker;
}

async function sortRows(
  store: MailDb,
  rows: Row[],
  { fetchHeaders }: SortOptions,
  counts: CategoryCounts,
): Promise<void> {
  const missing = rows.filter((row) => bool(row.undecided) && !readStoredHeaders(row.headers_json));
  const fetched = fetchHeaders
    ? await headersFromServer(missing, fetchHeaders)
    : new Map<string, HeaderMap>();

  const context = store.cats.batchContext();
  await store.writeInTurns(rows, SORT_BATCH_MIN, (batch) => {
    for (const row of batch) {
      const id = str(row.id);
      const headers = fetched.get(id) ?? readStoredHeaders(row.headers_json);
      const category = bool(row.undecided) ? assignTab(store, row, headers, context) : str(row.category);
      if (!str(row.risk_level) || fetched.has(id)) store.risk.assess(id, fetched.get(id));
      counts[isInboxCategory(category) ? category : "primary"]++;
    }
  });
}

/** By message id. Mail whose headers are unavailable is sorted by its envelope. */
async function headersFromServer(
  rows: readonly Row[],
  fetchHeaders: NonNullable<SortOptions["fetchHeaders"]>,
): Promise<Map<string, HeaderMap>> {
  const found = new Map<string, HeaderMap>();
  for (const [folderId, group] of Map.groupBy(rows, (row) => str(row.folder_id))) {
    const remoteIds = group.map((row) => str(row.remote_id));
    const fetched = await fetchHeaders(folderId, remoteIds).catch(() => null);
    for (const row of group) {
      const headers = fetched?.get(str(row.remote_id));
      if (headers) found.set(str(row.id), headers);
    }
  }
  return found;
}

function assignTab(
  store: MailDb,
  row: Row,
  headers: HeaderMap | null,
  context: CategoryBatchContext,
): string {
  // `null`: Gmail's own category is only known while a message is being fetched.
  const { category, source } = store.cats.decide(toCategoryFields(row), headers, null, context);
  // The user may have chosen a tab while the headers were loading.
  store
    .stmt(`UPDATE messages SET category = ?, category_src = ? WHERE id = ? AND ${IS_UNDECIDED}`)
    .run(category, source, row.id);
  return category;
}
