import { createCipheriv, createDecipheriv, hkdfSync, randomBytes } from "node:crypto";
import { createReadStream, createWriteStream, rmSync } from "node:fs";
import { open, readFile, rm, stat } from "node:fs/promises";
import { pipeline } from "node:stream/promises";
import { renameWithRetry } from "../files/durable";
import { readStart } from "../files/readStart";
import { inSlices, joinInTurns } from "../turns";

// An encrypted file is: magic, nonce, AES-256-GCM ciphertext, tag.
// A file without the magic is plain text from before files were encrypted.
const ATTACHMENT_MAGIC = Buffer.from("ZM47ATT1", "ascii");
const NONCE_LEN = 12;
const TAG_LEN = 16;
const HEADER_LEN = ATTACHMENT_MAGIC.length + NONCE_LEN;
const CIPHER = "aes-256-gcm";

const ATTACHMENT_SALT = "pryndolext";
const LEGACY_ATTACHMENT_SALTS = ["kd58vorp"];

export function deriveAttachmentKey(dbKeyHex: string, salt = ATTACHMENT_SALT): Buffer {
  const dbKey = Buffer.from(dbKeyHex, "hex");
  if (dbKey.length !== 32) throw new Error("db key must be 32 bytes");
  return Buffer.from(hkdfSync("sha256", dbKey, salt, "attachments-at-rest/v1", 32));
}

export function deriveLegacyAttachmentKeys(dbKeyHex: string): Buffer[] {
  return LEGACY_ATTACHMENT_SALTS.map((salt) => deriveAttachmentKey(dbKeyHex, salt));
}

/** The bytes of an encrypted file, piece by piece. */
async function* encryptedChunks(key: Buffer, plain: AsyncIterable<Uint8Array>): AsyncGenerator<Buffer> {
  const nonce = randomBytes(NONCE_LEN);
  const cipher = createCipheriv(CIPHER, key, nonce);
  yield Buffer.concat([ATTACHMENT_MAGIC, nonce]);
  for await (const chunk of plain) yield cipher.update(chunk);
  yield Buffer.concat([cipher.final(), cipher.getAuthTag()]);
}

/** Replaces the file in one step, so that a full disk or a crash never costs the old content. */
export async function writeEncrypted(key: Buffer, path: string, plain: Uint8Array): Promise<void> {
  const partial = partialPath(path);
  try {
    await pipeline(encryptedChunks(key, inSlices(plain)), createWriteStream(partial));
    renameWithRetry(partial, path);
  } catch (error) {
    rmSync(partial, { force: true });
    throw error;
  }
}

export function isEncryptedFile(path: string): boolean {
  try {
    return isEncrypted(readStart(path, ATTACHMENT_MAGIC.length));
  } catch {
    return false;
  }
}

export interface ReadPolicy {
  /** The current key comes first. */
  keys: readonly Buffer[];
  /** Whether a file may still be plain text from before files were encrypted. */
  allowsUnencrypted: boolean;
}

export function readAttachment({ keys, allowsUnencrypted }: ReadPolicy, path: string): Promise<Buffer> {
  if (allowsUnencrypted && !isEncryptedFile(path)) return readFile(path);
  return withAnyKey(keys, async (candidate) => {
    const chunks: Buffer[] = [];
    for await (const chunk of decryptedChunks(candidate, path)) chunks.push(chunk);
    return joinInTurns(chunks);
  });
}

/** Returns false, and keeps the file, if it was changed meanwhile: the newer content must win. */
export async function encryptFileInPlace(key: Buffer, path: string): Promise<boolean> {
  const before = await stat(path);
  const partial = partialPath(path);
  try {
    await pipeline(encryptedChunks(key, createReadStream(path)), createWriteStream(partial));
    const now = await stat(path);
    const isUnchanged = now.ino === before.ino && now.size === before.size && now.mtimeMs === before.mtimeMs;
    if (isUnchanged) renameWithRetry(partial, path);
    return isUnchanged;
  } finally {
    rmSync(partial, { force: true });
  }
}

/** The destination appears, or is replaced, only when its whole content is known to be good. */
export async function decryptToFile(
  { keys, allowsUnencrypted }: ReadPolicy,
  source: string,
  destination: string,
): Promise<void> {
  const partial = partialPath(destination);
  try {
    if (allowsUnencrypted && !isEncryptedFile(source)) {
      await pipeline(createReadStream(source), createWriteStream(partial));
    } else {
      await withAnyKey(keys, (candidate) =>
        pipeline(decryptedChunks(candidate, source), createWriteStream(partial)),
      );
    }
    renameWithRetry(partial, destination);
  } catch (error) {
    await rm(partial, { force: true }).catch(() => undefined);
    throw error;
  }
}

async function withAnyKey<T>(keys: readonly Buffer[], work: (key: Buffer) => Promise<T>): Promise<T> {
  let firstError: unknown;
  for (const key of keys) {
    try {
      return await work(key);
    } catch (error) {
      firstError ??= error;
    }
  }
  throw firstError;
}

/** The content of an encrypted file. It is only verified at the end, and must not be used before then. */
async function* decryptedChunks(key: Buffer, path: string): AsyncGenerator<Buffer> {
  const nonce = Buffer.alloc(NONCE_LEN);
  const tag = Buffer.alloc(TAG_LEN);
  const file = await open(path, "r");
  let bodyEnd: number;
  try {
    bodyEnd = (await file.stat()).size - TAG_LEN;
    if (bodyEnd < HEADER_LEN) throw new Error("not-an-encrypted-attachment");
    await file.read(nonce, 0, NONCE_LEN, ATTACHMENT_MAGIC.length);
    await file.read(tag, 0, TAG_LEN, bodyEnd);
  } finally {
    await file.close();
  }
  const decipher = createDecipheriv(CIPHER, key, nonce);
  decipher.setAuthTag(tag);
  if (bodyEnd > HEADER_LEN) {
    for await (const chunk of createReadStream(path, { start: HEADER_LEN, end: bodyEnd - 1 })) {
      yield decipher.update(chunk as Buffer);
    }
  }
  yield decipher.final();
}

/**
 * A file that is truncated or damaged at its start doesn't count as plain; decrypting it reports the damage.
 */
function isEncrypted(start: Buffer): boolean {
  return start.filter((byte, at) => byte === ATTACHMENT_MAGIC[at]).length > ATTACHMENT_MAGIC.length / 2;
}

function partialPath(path: string): string {
  return `${path}.${randomBytes(4).toString("hex")}.part`;
}

/** A file that is being written, or was when the program stopped. */
export const isPartialFile = (name: string) => /\.[0-9a-f]{8}\.part$/.test(name);
