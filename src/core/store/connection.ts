import { existsSync, rmSync } from "node:fs";
import Database from "better-sqlite3-multiple-ciphers";
import { TRUNCATED_LOG_BYTES } from "./checkpoints";
import { applyKey, encryptInPlace, HEX_KEY, plainBackupPath } from "./encryption";
import { ensureIdentifierIndex } from "./identifierIndex";
import { ensureMessageCounts } from "./messageCounts";
import { MIGRATIONS, OTHER_TABLES, TUNING_INDEXES } from "./migrations";

export type Connection = Database.Database;

export interface StoreOptions {
  /** 64 hexadecimal digits; without one the file is plaintext. */
  key?: string;
  /** The built `checkpointThread.ts`. Without it, SQLite runs checkpoints during writes, which then take longer. */
  checkpointThread?: string;
}

/** Opens the file, creates it if it is missing, and brings its schema up to date. */
export function openConnection(path: string, options: StoreOptions = {}): Connection {
  const key = options.key?.toLowerCase();
  if (key !== undefined && !HEX_KEY.test(key)) {
    throw new Error("MailDb: key must be 64 hex characters (32 bytes)");
  }
  const onDisk = key !== undefined && path !== ":memory:" && existsSync(path);
  const wasJustEncrypted = onDisk && encryptInPlace(path, key);
  const connection = new Database(path);
  try {
    if (key !== undefined) applyKey(connection, key);
    connection.pragma("user_version");
    connection.pragma("journal_mode = WAL");
    connection.pragma("synchronous = NORMAL");
    connection.pragma(`journal_size_limit = ${TRUNCATED_LOG_BYTES}`);
    // Normally the checkpoint thread does this. SQLite steps in at 1 GB (262,144 pages), in case the thread fails.
    if (options.checkpointThread) connection.pragma("wal_autocheckpoint = 262144");
    connection.pragma("foreign_keys = ON");
    connection.pragma("temp_store = MEMORY");
    // Every page read is decrypted, so a small cache makes searches several times slower.
    connection.pragma("cache_size = -262144");
    migrate(connection);
    // The plaintext copy can be deleted once a later start has opened the encrypted file.
    if (onDisk && !wasJustEncrypted) rmSync(plainBackupPath(path), { force: true });
    return connection;
  } catch (error) {
    connection.close();
    throw explainError(error, key !== undefined);
  }
}

function explainError(error: unknown, hasKey: boolean): unknown {
  if (!(error instanceof Error) || !/not a database/i.test(error.message)) return error;
  return new Error(
    hasKey
      ? "MailDb: the database is encrypted and the key does not open it"
      : "MailDb: the database is encrypted and no key was given",
  );
}

function migrate(connection: Connection): void {
  const version = Number(connection.pragma("user_version", { simple: true }));
  for (let index = version; index < MIGRATIONS.length; index++) {
    const script = MIGRATIONS[index];
    if (!script) continue;
    connection.transaction(() => {
      connection.exec(script);
      connection.pragma(`user_version = ${index + 1}`);
    })();
  }
  connection.exec(OTHER_TABLES);
  // Finds mail by its Message-ID or conversation.
  ensureIdentifierIndex(connection);
  ensureMessageCounts(connection);
  if (version <= MIGRATIONS.length) connection.exec(TUNING_INDEXES);
}
