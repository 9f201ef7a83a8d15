import type { MessageSummary } from "../../common/records/messages";
import { nowIso } from "../ids";
import { rowToMessage } from "./messageRow";
import { num, str } from "./rows";
import type { Store } from "./store";

const INDEXABLE = `
  FROM messages m JOIN folders f ON f.id = m.folder_id
  WHERE m.account_id = ? AND m.deleted = 0 AND m.body_cached = 1
    AND f.role NOT IN ('spam', 'trash', 'drafts')`;

/** The vector is stored byte for byte: 32-bit floats, `dims` of them. */
export function setEmbedding(
  store: Store,
  messageId: string,
  accountId: string,
  model: string,
  vector: Uint8Array,
  dims: number,
): void {
  store
    .stmt(
      `INSERT INTO embeddings (message_id, account_id, model, dims, vector, created_at)
       VALUES (?, ?, ?, ?, ?, ?)
       ON CONFLICT (message_id) DO UPDATE SET model = excluded.model, dims = excluded.dims,
         vector = excluded.vector, created_at = excluded.created_at`,
    )
    .run(messageId, accountId, model, dims, vector, nowIso());
}

export function listEmbeddings(
  store: Store,
  accountId?: string,
  model?: string,
): { messageId: string; vector: Uint8Array }[] {
  return store
    .stmt(
      `SELECT message_id, vector FROM embeddings
       WHERE account_id = COALESCE(?, account_id) AND model = COALESCE(?, model)`,
    )
    .all(accountId ?? null, model ?? null)
    .map((row) => ({ messageId: str(row.message_id), vector: row.vector as Uint8Array }));
}

export function unembeddedMessages(store: Store, accountId: string, limit = 32): MessageSummary[] {
  return store
    .stmt(
      `SELECT m.* ${INDEXABLE} AND NOT EXISTS (SELECT 1 FROM embeddings e WHERE e.message_id = m.id)
       ORDER BY m.date DESC LIMIT ?`,
    )
    .all(accountId, limit)
    .map(rowToMessage);
}

export function countIndexable(store: Store, accountId: string): number {
  return num(store.stmt(`SELECT COUNT(*) AS n ${INDEXABLE}`).get(accountId)?.n);
}

export function countEmbeddings(store: Store, accountId?: string): number {
  return num(
    store
      .stmt("SELECT COUNT(*) AS n FROM embeddings WHERE account_id = COALESCE(?, account_id)")
      .get(accountId ?? null)?.n,
  );
}

export function embeddingBytes(store: Store, accountId?: string): number {
  return num(
    store
      .stmt("SELECT SUM(LENGTH(vector)) AS n FROM embeddings WHERE account_id = COALESCE(?, account_id)")
      .get(accountId ?? null)?.n,
  );
}

export function clearEmbeddings(store: Store, accountId?: string): void {
  store.stmt("DELETE FROM embeddings WHERE account_id = COALESCE(?, account_id)").run(accountId ?? null);
}
