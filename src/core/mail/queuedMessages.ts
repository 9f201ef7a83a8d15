import { newId } from "../ids";
import { num, str } from "../store/rows";
import { nextTurn } from "../turns";
import type { MailStore } from "./mailStore";

/**
 * The messages that queued operations carry. They are written, read and dropped piece by piece, each in a turn of its
 * own: twenty megabytes at once would block the window for half a second.
 */
const CHUNK_BYTES = 256 * 1024;

/** Stores a message and returns the id for the operation that will carry it. */
export async function saveQueuedMessage(store: MailStore, raw: Uint8Array): Promise<string> {
  const id = newId();
  for (let at = 0; at < raw.length; at += CHUNK_BYTES) {
    store.transaction(() => writeChunk(store, id, raw, at));
    await store.waitForWriteTurn();
  }
  return id;
}

function writeChunk(store: MailStore, id: string, raw: Uint8Array, at: number): void {
  store
    .stmt("INSERT INTO outbox_messages (outbox_id, position, bytes) VALUES (?, ?, ?)")
    .run(id, at, raw.subarray(at, at + CHUNK_BYTES));
}

export async function readQueuedMessage(store: MailStore, id: string): Promise<Buffer> {
  const size = queuedMessageSize(store, id);
  if (size === 0) throw new Error("The message is no longer stored");
  const raw = Buffer.allocUnsafe(size);
  const chunk = store.stmt("SELECT bytes FROM outbox_messages WHERE outbox_id = ? AND position = ?");
  for (let at = 0; at < size; at += CHUNK_BYTES) {
    raw.set(chunk.get(id, at)?.bytes as Uint8Array, at);
    await nextTurn();
  }
  return raw;
}

export function queuedMessageSize(store: MailStore, id: string): number {
  const sum = "SELECT sum(length(bytes)) AS size FROM outbox_messages WHERE outbox_id = ?";
  return num(store.stmt(sum).get(id)?.size);
}

const UNUSED = "outbox_id NOT IN (SELECT id FROM outbox)";

/**
 * Deletes the message of a finished operation. It begins in a later turn, because the transaction that removes the
 * operation may still be rolled back.
 */
export async function deleteQueuedMessage(store: MailStore, id: string): Promise<void> {
  const first = `SELECT rowid FROM outbox_messages WHERE outbox_id = ? AND ${UNUSED} LIMIT 1`;
  let dropped = 1;
  while (dropped > 0) {
    await store.waitForWriteTurn();
    // The next start finishes what a quit or a full disk interrupts.
    if (!store.db.open) return;
    try {
      dropped = store.stmt(`DELETE FROM outbox_messages WHERE rowid = (${first})`).run(id).changes;
    } catch (error) {
      console.warn("[store] a message that has left is still kept:", error);
      return;
    }
  }
}

/** Drops messages whose queueing was interrupted when the program quit: their drafts still exist. */
export function deleteOrphanedMessages(store: MailStore): void {
  const unused = store.stmt(`SELECT DISTINCT outbox_id FROM outbox_messages WHERE ${UNUSED}`).all();
  for (const row of unused) void deleteQueuedMessage(store, str(row.outbox_id));
}

/** Earlier versions kept the message within the operation's own text. */
export function migrateInlineMessages(store: MailStore): void {
  const old = store
    .stmt("SELECT id, payload_json ->> '$.rawBase64' AS message FROM outbox WHERE json_valid(payload_json)")
    .all();
  for (const { id, message } of old) {
    if (message === null) continue;
    const raw = Buffer.from(str(message), "base64");
    store.transaction(() => {
      for (let at = 0; at < raw.length; at += CHUNK_BYTES) writeChunk(store, str(id), raw, at);
      store
        .stmt("UPDATE outbox SET payload_json = json_remove(payload_json, '$.rawBase64') WHERE id = ?")
        .run(id);
    });
  }
}
