import { promisify } from "node:util";
import { crc32, inflateRaw } from "node:zlib";
import { nextTurn } from "../../../core/turns";

/** The files of a package by their relative paths. */
export type PackageFiles = Map<string, Buffer>;

export const ZIP_LIMITS = {
  maxEntries: 500,
  maxFileBytes: 20 * 1024 * 1024,
  maxTotalBytes: 50 * 1024 * 1024,
};

/** Says in its message why an archive is refused. */
export class ZipError extends Error {}

const END_RECORD = { signature: 0x06054b50, bytes: 22 };
const CENTRAL_HEADER = { signature: 0x02014b50, bytes: 46 };
const LOCAL_HEADER = { signature: 0x04034b50, bytes: 30 };
const COMMENT_MAX = 0xffff;
const STORED = 0;
const DEFLATED = 8;
/** The placeholder for a number that only the newer ZIP64 format can hold. */
const TOO_LARGE = 0xffffffff;

/** In bytes. File systems don't allow longer names, and the path is appended to that of the plug-ins' folder. */
const NAME_MAX = 255;
const PATH_MAX = 1024;

const inflate = promisify(inflateRaw);

/**
 * Reads an untrusted archive. Sizes and checksums come from the central directory; a package that doesn't
 * match them exactly is refused as a whole.
 */
export async function readZip(bytes: Buffer): Promise<PackageFiles> {
  const files: PackageFiles = new Map();
  let total = 0;
  for (const entry of readCentralDirectory(bytes, ZIP_LIMITS.maxEntries)) {
    if (entry.name.endsWith("/")) continue;
    const name = `entry "${entry.name}"`;
    if (!safeEntryName(entry.name)) throw new ZipError(`${name} has an unsafe path`);
    if (isTooLong(entry.name)) throw new ZipError(`entry "${entry.name.slice(0, 60)}…" has too long a path`);
    if (entry.size > ZIP_LIMITS.maxFileBytes) {
      throw new ZipError(`${name} is larger than ${ZIP_LIMITS.maxFileBytes} bytes`);
    }
    total += entry.size;
    if (total > ZIP_LIMITS.maxTotalBytes) {
      throw new ZipError(`package exceeds ${ZIP_LIMITS.maxTotalBytes} bytes uncompressed`);
    }
    const packed = packedData(bytes, entry);
    const data =
      entry.method === STORED ? Buffer.from(packed) : await unpack(packed, name, ZIP_LIMITS.maxFileBytes);
    if (data.length !== entry.size) throw new ZipError(`${name} size mismatch`);
    await nextTurn();
    if (crc32(data) !== entry.crc) throw new ZipError(`${name} CRC mismatch`);
    if (files.has(entry.name)) throw new ZipError(`duplicate ${name}`);
    files.set(entry.name, data);
  }
  const paths = [...files.keys()];
  const clash = paths.find((file) => paths.some((path) => path.startsWith(`${file}/`)));
  if (clash) throw new ZipError(`entry "${clash}" is both a file and a folder`);
  return files;
}

const isTooLong = (path: string): boolean =>
  Buffer.byteLength(path) > PATH_MAX || path.split("/").some((name) => Buffer.byteLength(name) > NAME_MAX);

/** Returns the name if it can only refer to a file inside the package. */
export function safeEntryName(name: string): string | null {
  const isUnsafe =
    /[\\\0]|^[a-z]:/i.test(name) || name.split("/").some((part) => ["", ".", ".."].includes(part));
  return isUnsafe ? null : name;
}

interface Entry {
  name: string;
  method: number;
  crc: number;
  packedSize: number;
  size: number;
  /** The position of the entry's local header. */
  offset: number;
}

function* readCentralDirectory(bytes: Buffer, maxEntries: number): Generator<Entry> {
  const end = endRecord(bytes);
  const count = bytes.readUInt16LE(end + 10);
  const size = bytes.readUInt32LE(end + 12);
  let at = bytes.readUInt32LE(end + 16);
  if (count === 0xffff || size === TOO_LARGE || at === TOO_LARGE) {
    throw new ZipError("zip64 archives are not supported");
  }
  if (count > maxEntries) throw new ZipError(`too many entries (${count} > ${maxEntries})`);
  if (at + size > end) throw new ZipError("central directory out of bounds");
  for (let read = 0; read < count; read++) {
    if (!hasRecordAt(bytes, at, CENTRAL_HEADER)) throw new ZipError("bad central directory entry");
    const nameEnd = at + CENTRAL_HEADER.bytes + bytes.readUInt16LE(at + 28);
    const entry = {
      name: bytes.toString("utf8", at + CENTRAL_HEADER.bytes, nameEnd),
      method: bytes.readUInt16LE(at + 10),
      crc: bytes.readUInt32LE(at + 16),
      packedSize: bytes.readUInt32LE(at + 20),
      size: bytes.readUInt32LE(at + 24),
      offset: bytes.readUInt32LE(at + 42),
    };
    if (bytes.readUInt16LE(at + 8) & 1) throw new ZipError(`entry "${entry.name}" is encrypted`);
    if (entry.packedSize === TOO_LARGE || entry.size === TOO_LARGE) {
      throw new ZipError("zip64 entries are not supported");
    }
    if (entry.method !== STORED && entry.method !== DEFLATED) {
      throw new ZipError(`entry "${entry.name}" uses unsupported compression method ${entry.method}`);
    }
    yield entry;
    at = nameEnd + bytes.readUInt16LE(at + 30) + bytes.readUInt16LE(at + 32);
  }
}

/** Uses the last end record: the comment after it may contain anything. */
function endRecord(bytes: Buffer): number {
  if (bytes.length < END_RECORD.bytes) throw new ZipError("not a zip file (too small)");
  const last = bytes.length - END_RECORD.bytes;
  for (let at = last; at >= Math.max(0, last - COMMENT_MAX); at--) {
    if (bytes.readUInt32LE(at) === END_RECORD.signature) return at;
  }
  throw new ZipError("not a zip file (no end-of-central-directory record)");
}

function packedData(bytes: Buffer, { name, offset, packedSize }: Entry): Buffer {
  if (!hasRecordAt(bytes, offset, LOCAL_HEADER)) throw new ZipError(`bad local header for "${name}"`);
  const start =
    offset + LOCAL_HEADER.bytes + bytes.readUInt16LE(offset + 26) + bytes.readUInt16LE(offset + 28);
  if (start + packedSize > bytes.length) throw new ZipError(`entry "${name}" data out of bounds`);
  return bytes.subarray(start, start + packedSize);
}

async function unpack(packed: Buffer, name: string, maxOutputLength: number): Promise<Buffer> {
  try {
    return (await inflate(packed, { maxOutputLength })) as Buffer;
  } catch {
    throw new ZipError(`${name} failed to decompress`);
  }
}

const hasRecordAt = (bytes: Buffer, at: number, record: { signature: number; bytes: number }): boolean =>
  at + record.bytes <= bytes.length && bytes.readUInt32LE(at) === record.signature;
