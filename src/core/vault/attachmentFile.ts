import { createCipheriv, createDecipheriv, hkdfSync, randomBytes } from "node:crypto";
import {
  closeSync,
  createReadStream,
  createWriteStream,
  fstatSync,
  openSync,
  readFileSync,
  readSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { open, rm } from "node:fs/promises";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { renameWithRetry } from "../files/durable";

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

function encryptBuffer(key: Buffer, plain: Uint8Array): Buffer {
  const nonce = randomBytes(NONCE_LEN);
  const cipher = createCipheriv(CIPHER, key, nonce);
  const body = cipher.update(plain);
  return Buffer.concat([ATTACHMENT_MAGIC, nonce, body, cipher.final(), cipher.getAuthTag()]);
}

export function decryptBuffer(key: Buffer, file: Buffer): Buffer {
  if (!isEncrypted(file.length, file)) throw new Error("not-an-encrypted-attachment");
  const decipher = createDecipheriv(CIPHER, key, file.subarray(ATTACHMENT_MAGIC.length, HEADER_LEN));
  decipher.setAuthTag(file.subarray(file.length - TAG_LEN));
  const plain = decipher.update(file.subarray(HEADER_LEN, file.length - TAG_LEN));
  return Buffer.concat([plain, decipher.final()]);
}

/** Replaces the file in one step, so that a full disk or a crash never costs the old content. */
export function writeEncrypted(key: Buffer, path: string, plain: Uint8Array): void {
  const part = partPath(path);
  try {
    writeFileSync(part, encryptBuffer(key, plain));
    renameWithRetry(part, path);
  } catch (error) {
    rmSync(part, { force: true });
    throw error;
  }
}

export function isEncryptedFile(path: string): boolean {
  let fd: number | undefined;
  try {
    fd = openSync(path, "r");
    const start = Buffer.alloc(ATTACHMENT_MAGIC.length);
    readSync(fd, start, 0, start.length, 0);
    return isEncrypted(fstatSync(fd).size, start);
  } catch {
    return false;
  } finally {
    if (fd !== undefined) closeSync(fd);
  }
}

export function readAttachment(key: Buffer, path: string, fallbackKeys: Buffer[] = []): Buffer {
  const file = readFileSync(path);
  if (!isEncrypted(file.length, file)) return file;
  let firstError: unknown;
  for (const candidate of [key, ...fallbackKeys]) {
    try {
      return decryptBuffer(candidate, file);
    } catch (error) {
      firstError ??= error;
    }
  }
  throw firstError;
}

export async function encryptFileInPlace(key: Buffer, path: string): Promise<void> {
  const before = statSync(path);
  const part = `${path}.enc-tmp`;
  const nonce = randomBytes(NONCE_LEN);
  const cipher = createCipheriv(CIPHER, key, nonce);
  await pipeline(
    createReadStream(path),
    async function* (chunks: AsyncIterable<Buffer>) {
      yield ATTACHMENT_MAGIC;
      yield nonce;
      for await (const chunk of chunks) yield cipher.update(chunk);
      yield cipher.final();
      yield cipher.getAuthTag();
    },
    createWriteStream(part),
  );
  // The file may have been saved anew meanwhile; the newer content must win.
  const now = statSync(path);
  if (now.ino === before.ino && now.size === before.size && now.mtimeMs === before.mtimeMs) {
    renameWithRetry(part, path);
  } else {
    rmSync(part, { force: true });
  }
}

/** The destination appears, or is replaced, only when its whole content is known to be good. */
export async function decryptToFile(
  key: Buffer,
  source: string,
  destination: string,
  fallbackKeys: Buffer[] = [],
): Promise<void> {
  const part = partPath(destination);
  try {
    if (isEncryptedFile(source)) await decryptWithAnyKey([key, ...fallbackKeys], source, part);
    else await pipeline(createReadStream(source), createWriteStream(part));
    renameWithRetry(part, destination);
  } catch (error) {
    await rm(part, { force: true }).catch(() => undefined);
    throw error;
  }
}

async function decryptWithAnyKey(keys: Buffer[], source: string, destination: string): Promise<void> {
  let firstError: unknown;
  for (const key of keys) {
    try {
      return await decryptToFileWith(key, source, destination);
    } catch (error) {
      firstError ??= error;
    }
  }
  throw firstError;
}

/** Writes before the tag is checked: a caller must drop the destination when this fails. */
async function decryptToFileWith(key: Buffer, source: string, destination: string): Promise<void> {
  const nonce = Buffer.alloc(NONCE_LEN);
  const tag = Buffer.alloc(TAG_LEN);
  const file = await open(source, "r");
  let bodyEnd: number;
  try {
    bodyEnd = (await file.stat()).size - TAG_LEN;
    await file.read(nonce, 0, NONCE_LEN, ATTACHMENT_MAGIC.length);
    await file.read(tag, 0, TAG_LEN, bodyEnd);
  } finally {
    await file.close();
  }
  const decipher = createDecipheriv(CIPHER, key, nonce);
  decipher.setAuthTag(tag);
  const body =
    bodyEnd > HEADER_LEN
      ? createReadStream(source, { start: HEADER_LEN, end: bodyEnd - 1 })
      : Readable.from([]);
  await pipeline(body, decipher, createWriteStream(destination));
}

function isEncrypted(size: number, start: Buffer): boolean {
  return size >= HEADER_LEN + TAG_LEN && start.subarray(0, ATTACHMENT_MAGIC.length).equals(ATTACHMENT_MAGIC);
}

function partPath(path: string): string {
  return `${path}.${randomBytes(4).toString("hex")}.part`;
}
