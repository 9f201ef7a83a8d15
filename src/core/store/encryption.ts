import { copyFileSync, existsSync, rmSync } from "node:fs";
import Database from "better-sqlite3-multiple-ciphers";
import { flushFile, flushFolderOf, renameWithRetry } from "../files/durable";
import { readStart } from "../files/readStart";

/** Matches a database key: 32 bytes in hexadecimal digits. */
export const HEX_KEY = /^[0-9a-f]{64}$/i;

const SQLITE_HEADER = Buffer.from("SQLite format 3\0", "latin1");

export const plainBackupPath = (path: string): string => `${path}.plain.bak`;

export const isPlaintextSqlite = (path: string): boolean =>
  existsSync(path) && readStart(path, SQLITE_HEADER.length).equals(SQLITE_HEADER);

const CIPHER = ["cipher = 'sqlcipher'", "legacy = 4"];

/** The pragmas that open an encrypted file, in this order. */
export const keyPragmas = (key: string): string[] => [...CIPHER, `key = "x'${key}'"`];

export function applyKey(connection: Database.Database, key: string): void {
  for (const pragma of keyPragmas(key)) connection.pragma(pragma);
}

/**
 * Encrypts a plaintext database file. All work happens on a copy, which takes the file's place only
 * once it has opened with the key, so the program may be killed at any moment. Returns
 * false if there is no plaintext file.
 */
export function encryptInPlace(path: string, key: string): boolean {
  if (!isPlaintextSqlite(path)) return false;

  const plain = new Database(path);
  try {
    plain.pragma("wal_checkpoint(TRUNCATE)");
    plain.pragma("journal_mode = DELETE");
  } finally {
    plain.close();
  }

  const encryptedPath = `${path}.encrypting`;
  removeDatabase(encryptedPath);
  copyFileSync(path, encryptedPath);
  const copy = new Database(encryptedPath);
  try {
    for (const pragma of CIPHER) copy.pragma(pragma);
    copy.pragma(`rekey = "x'${key}'"`);
  } finally {
    copy.close();
  }
  if (isPlaintextSqlite(encryptedPath)) {
    removeDatabase(encryptedPath);
    throw new Error("MailDb: encrypting the database in place failed");
  }
  const check = new Database(encryptedPath);
  try {
    applyKey(check, key);
    check.pragma("user_version");
  } finally {
    check.close();
  }
  flushFile(encryptedPath);

  rmSync(plainBackupPath(path), { force: true });
  copyFileSync(path, plainBackupPath(path));
  flushFile(plainBackupPath(path));
  renameWithRetry(encryptedPath, path);
  flushFolderOf(path);
  return true;
}

function removeDatabase(path: string): void {
  for (const suffix of ["", "-journal", "-wal", "-shm"]) rmSync(path + suffix, { force: true });
}
