import { randomBytes } from "node:crypto";
import { existsSync, statSync } from "node:fs";
import { errorText } from "../../common/errors";
import { renameWithRetry } from "../files/durable";
import type { SecretStore } from "../secrets/secretStore";
import { HEX_KEY, isPlaintextSqlite } from "./encryption";

const DB_KEY_REF = "db.key";
/** An unreadable database below this size, with no account set up, holds nothing worth keeping. */
const SMALL_DB_BYTES = 8 * 1024 * 1024;

/** "key-closed" means that the key is in the desktop's keyring, which is locked or doesn't answer. */
export type DbStartupErrorKind = "key-mismatch" | "key-lost" | "key-closed" | "damaged" | "other";

export class DbStartupError extends Error {
  constructor(
    readonly kind: DbStartupErrorKind,
    message: string,
  ) {
    super(message);
  }
}

interface DbFileFacts {
  exists: boolean;
  /** With the write-ahead log. */
  bytes: number;
  plaintext: boolean;
}

interface StartupOptions<Db> {
  path: string;
  secrets: SecretStore;
  /** Also encrypts a database that isn't encrypted yet. */
  open: (key: string) => Db;
}

interface OpenedDb<Db> {
  db: Db;
  key: string;
  /** Set when an unreadable, practically empty database was moved aside for a new one. */
  recovered: { movedTo: string[] } | null;
}

/**
 * Finds or creates the key and opens the database with it. A database that may hold the user's data is never
 * moved: if it cannot be opened, start-up is refused and everything is left as it was.
 */
export function prepareMailDb<Db>({ path, secrets, open }: StartupOptions<Db>): OpenedDb<Db> {
  const stamp = new Date().toISOString().replace(/[:.]/g, "-");
  const quarantineTag = `unreadable-${stamp}`;
  const storedKey = secrets.read(DB_KEY_REF);
  const file = inspectDbFile(path);

  const openWithNewKey = (): { db: Db; key: string } => {
    secrets.quarantine(DB_KEY_REF, quarantineTag);
    const key = randomBytes(32).toString("hex");
    secrets.setVerified(DB_KEY_REF, key);
    return { db: open(key), key };
  };
  const startOver = (): OpenedDb<Db> => {
    const movedTo = moveDbAside(path, stamp);
    return { ...openWithNewKey(), recovered: { movedTo } };
  };
  const canStartOver = () => shouldResetUnreadableDb(secrets.count("account:"), file);

  if (storedKey.state === "ok" && HEX_KEY.test(storedKey.value)) {
    try {
      return { db: open(storedKey.value), key: storedKey.value, recovered: null };
    } catch (error) {
      const message = errorText(error);
      if (!isUnreadableDbError(message)) throw new DbStartupError("other", message);
      if (!canStartOver()) throw new DbStartupError(isDamage(message) ? "damaged" : "key-mismatch", message);
      return startOver();
    }
  }
  if (file.bytes === 0 || !file.exists || file.plaintext) return { ...openWithNewKey(), recovered: null };
  if (storedKey.state === "unreadable" && storedKey.isKeyringLocked) {
    throw new DbStartupError("key-closed", "the keyring with the key for the mail cache does not answer");
  }
  if (canStartOver()) return startOver();
  throw new DbStartupError(
    "key-lost",
    storedKey.state === "missing"
      ? "the encryption key for the mail cache is missing"
      : "the encryption key for the mail cache can no longer be read",
  );
}

function inspectDbFile(path: string): DbFileFacts {
  return {
    exists: existsSync(path),
    bytes: sizeOf(path) + sizeOf(`${path}-wal`),
    plaintext: isPlaintextSqlite(path),
  };
}

function isUnreadableDbError(message: string): boolean {
  return /key does not open it|not a database|file is encrypted|malformed/i.test(message);
}

/** The key opens the file, but not all of it can be read. */
const isDamage = (message: string): boolean => /malformed/i.test(message);

function shouldResetUnreadableDb(accountSecrets: number, file: DbFileFacts): boolean {
  return accountSecrets === 0 && file.bytes < SMALL_DB_BYTES;
}

function moveDbAside(path: string, stamp: string): string[] {
  return [path, `${path}-wal`, `${path}-shm`].filter(existsSync).map((file) => {
    const target = `${file}.unreadable-${stamp}.bak`;
    renameWithRetry(file, target);
    return target;
  });
}

const sizeOf = (path: string) => statSync(path, { throwIfNoEntry: false })?.size ?? 0;
