import { closeSync, copyFileSync, existsSync, openSync, readSync, rmSync } from "node:fs";
import Database from "better-sqlite3-multiple-ciphers";
import { flushFile, flushFolderOf, renameWithRetry } from "../files/durable";
import { DRAFT_PICTURES, MIGRATIONS, QUEUED_MESSAGES, TUNING_INDEXES } from "./migrations";

export type Connection = Database.Database;

const SQLITE_HEADER = Buffer.from("SQLite format 3\0", "latin1");
const HEX_KEY = /^[0-9a-f]{64}$/;

export interface StoreOptions {
  /** 64 hexadecimal digits; without one the file is plaintext. */
  key?: string;
}

export const plainCopyOf = (path: string): string => `${path}.plain.bak`;

export function isPlaintextSqlite(path: string): boolean {
  if (!existsSync(path)) return false;
  const start = Buffer.alloc(SQLITE_HEADER.length);
  const file = openSync(path, "r");
  try {
    return readSync(file, start, 0, start.length, 0) === start.length && start.equals(SQLITE_HEADER);
  } finally {
    closeSync(file);
  }
}

const CIPHER = ["cipher = 'sqlcipher'", "legacy = 4"];

/** What a connection must be told, in this order, before it can read an encrypted file. */
export const keyPragmas = (key: string): string[] => [...CIPHER, `key = "x'${key}'"`];

function applyKey(connection: Connection, key: string): void {
  for (const pragma of keyPragmas(key)) connection.pragma(pragma);
}

/**
 * Encrypts a plaintext database file. All work happens on a copy, which takes the file's place only
 * once it has opened with the key, so the program may be killed at any moment.
 */
function encryptInPlace(path: string, key: string): boolean {
  if (!existsSync(path) || !isPlaintextSqlite(path)) return false;

  const plain = new Database(path);
  try {
    plain.pragma("wal_checkpoint(TRUNCATE)");
    plain.pragma("journal_mode = DELETE");
  } finally {
    plain.close();
  }

  const encrypted = `${path}.encrypting`;
  removeDatabase(encrypted);
  copyFileSync(path, encrypted);
  const copy = new Database(encrypted);
  try {
    for (const pragma of CIPHER) copy.pragma(pragma);
    copy.pragma(`rekey = "x'${key}'"`);
  } finally {
    copy.close();
  }
  if (isPlaintextSqlite(encrypted)) {
    removeDatabase(encrypted);
    throw new Error("MailDb: encrypting the database in place failed");
  }
  const check = new Database(encrypted);
  try {
    applyKey(check, key);
    check.pragma("user_version");
  } finally {
    check.close();
  }
  flushFile(encrypted);

  rmSync(plainCopyOf(path), { force: true });
  copyFileSync(path, plainCopyOf(path));
  flushFile(plainCopyOf(path));
  renameWithRetry(encrypted, path);
  flushFolderOf(path);
  return true;
}

function removeDatabase(path: string): void {
  for (const suffix of ["", "-journal", "-wal", "-shm"]) rmSync(path + suffix, { force: true });
}

/** Opens the file, makes it when it is missing, and brings its schema up to date. */
export function openConnection(path: string, options: StoreOptions = {}): Connection {
  const key = options.key?.toLowerCase();
  if (key !== undefined && !HEX_KEY.test(key)) {
    throw new Error("MailDb: key must be 64 hex characters (32 bytes)");
  }
  const onDisk = key !== undefined && path !== ":memory:" && existsSync(path);
  const encryptedNow = onDisk && encryptInPlace(path, key);
  const connection = new Database(path);
  try {
    if (key !== undefined) applyKey(connection, key);
    connection.pragma("user_version");
    connection.pragma("journal_mode = WAL");
    connection.pragma("synchronous = NORMAL");
    // Only for the case that the thread for it fails. While much is written without a pause, the log grows.
    connection.pragma("wal_autocheckpoint = 65536");
    connection.pragma("foreign_keys = ON");
    connection.pragma("temp_store = MEMORY");
    // Every page read is decrypted, so a small cache makes searches several times slower.
    connection.pragma("cache_size = -262144");
    migrate(connection);
    // The plaintext copy has served once a later start has opened the encrypted file.
    if (onDisk && !encryptedNow) rmSync(plainCopyOf(path), { force: true });
    return connection;
  } catch (error) {
    connection.close();
    throw explained(error, key !== undefined);
  }
}

function explained(error: unknown, keyed: boolean): unknown {
  if (!(error instanceof Error) || !/not a database/i.test(error.message)) return error;
  return new Error(
    keyed
      ? "MailDb: the database is encrypted and the key does not open it"
      : "MailDb: the database is encrypted and no key was given",
  );
}

function migrate(connection: Connection): void {
  const version = Number(connection.pragma("user_version", { simple: true }));
  for (let done = version; done < MIGRATIONS.length; done++) {
    const script = MIGRATIONS[done];
    if (!script) continue;
    connection.transaction(() => {
      connection.exec(script);
      connection.pragma(`user_version = ${done + 1}`);
    })();
  }
  connection.exec(DRAFT_PICTURES);
  connection.exec(QUEUED_MESSAGES);
  if (version <= MIGRATIONS.length) connection.exec(TUNING_INDEXES);
}
