import type { Connection } from "./connection";
import type { Store } from "./store";

/*
 * Finds mail by its Message-ID or conversation. Both are random strings: in an index of all mail nearly every
 * new entry lands on a different page, and encrypting those pages took half the time of storing mail. So new
 * entries collect in a small table, and each batch of mail moves one hash range of them to the large one.
 */

/** About how many messages have their entries in the small table. */
const MAIL_IN_SMALL_TABLE = 10_000;
const HASH_COUNT = 2 ** 31;

type Column = "message_id" | "thread_id";
const KINDS: Record<Column, number> = { message_id: 0, thread_id: 1 };

const entriesOf = (where: string) => `
  SELECT identifier_hash(message_id), ${KINDS.message_id}, rowid FROM messages WHERE ${where}
  UNION ALL SELECT identifier_hash(thread_id), ${KINDS.thread_id}, rowid FROM messages WHERE ${where}`;

const TABLES = ["message_identifiers", "new_message_identifiers"];

const createTable = (name: string) => `
  CREATE TABLE ${name} (
    hash INTEGER NOT NULL,
    kind INTEGER NOT NULL,
    message INTEGER NOT NULL,
    PRIMARY KEY (hash, kind, message)
  ) WITHOUT ROWID;`;

const CREATE = `${TABLES.map(createTable).join("")}
  INSERT INTO message_identifiers ${entriesOf("TRUE")} ORDER BY 1, 2, 3;
  DROP INDEX IF EXISTS idx_messages_message_id;
  DROP INDEX IF EXISTS idx_messages_thread;
`;

/** Builds the index from the existing mail if it is missing. */
export function ensureIdentifierIndex(connection: Connection): void {
  connection.function("identifier_hash", { deterministic: true }, hashOf);
  const made = connection.prepare("SELECT 1 FROM sqlite_schema WHERE name = 'message_identifiers'").get();
  if (!made) connection.transaction(() => connection.exec(CREATE))();
}

/** Mail with different identifiers may share a hash. */
function hashOf(identifier: unknown): number {
  let hash = 0x811c9dc5;
  const text = String(identifier ?? "");
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 0x01000193);
  return hash >>> 1;
}

/**
 * SQL condition: the row of `messages` with the alias `row` has this identifier. `value` is an SQL expression. `newest`
 * looks only at about that many of the latest matches. Set it where the condition runs for each row of a list, because
 * a conversation can have thousands of messages.
 */
export function identifierCondition(
  column: Column,
  value: string,
  row = "messages",
  newest?: number,
): string {
  const whereIdentifier = `WHERE hash = identifier_hash(${value}) AND kind = ${KINDS[column]}`;
  const limit = newest === undefined ? "" : `ORDER BY message DESC LIMIT ${newest}`;
  return `${row}.rowid IN (SELECT message FROM (SELECT message FROM message_identifiers ${whereIdentifier} ${limit})
    UNION ALL SELECT message FROM (SELECT message FROM new_message_identifiers ${whereIdentifier} ${limit}))
    AND ${row}.${column} = ${value}`;
}

export function addIdentifiers(
  store: Store,
  rowid: number | bigint,
  { messageId, threadId }: { messageId: string | null; threadId: string },
): void {
  store
    .stmt("INSERT OR IGNORE INTO new_message_identifiers VALUES (?, ?, ?), (?, ?, ?)")
    .run(hashOf(messageId), KINDS.message_id, rowid, hashOf(threadId), KINDS.thread_id, rowid);
}

/** Call after storing messages; `stored` is their number. */
export function mergeNewIdentifiers(store: Store, stored: number): void {
  const parts = Math.ceil(MAIL_IN_SMALL_TABLE / stored);
  const part = Math.floor(Math.random() * parts);
  const range = [Math.floor((part * HASH_COUNT) / parts), Math.floor(((part + 1) * HASH_COUNT) / parts)];
  const inRange = "FROM new_message_identifiers WHERE hash >= ? AND hash < ?";
  store.stmt(`INSERT OR IGNORE INTO message_identifiers SELECT * ${inRange}`).run(...range);
  store.stmt(`DELETE ${inRange}`).run(...range);
}

/** Call before the messages are deleted. The ids are a JSON list. */
export function removeIdentifiers(store: Store, idsJson: string): void {
  const entries = entriesOf("id IN (SELECT value FROM json_each(?))");
  for (const table of TABLES) {
    store.stmt(`DELETE FROM ${table} WHERE (hash, kind, message) IN (${entries})`).run(idsJson, idsJson);
  }
}
