import { open, stat } from "node:fs/promises";
import { resolve, sep } from "node:path";
import { Refusal } from "../../common/codedError";
import type { EngineContext } from "../../engine/context";
import { composeFolder, readEncryptedFile } from "../../engine/letters/composeFiles";

const WHOLE_MAX = 25 * 1024 * 1024;
const SLICE_MAX = 8 * 1024 * 1024;

/** A draft's attachment in base64, for plug-ins that work on drafts. No other file is read, whatever is asked for. */
export async function readComposeFile(
  context: EngineContext,
  path: string,
  range?: { offset: number; length: number },
): Promise<string> {
  const file = resolve(path);
  const isAttached =
    file.startsWith(composeFolder(context) + sep) ||
    context.store
      .listDrafts()
      .some(({ attachments }) => attachments.some((attached) => attached.path === path));
  if (!isAttached) throw new Refusal("not-a-file");
  const info = await stat(file);
  if (!info.isFile()) throw new Refusal("not-a-file");
  // Null for a file of the user's own, which isn't encrypted.
  const decrypted = await readEncryptedFile(context, file);
  const size = decrypted?.length ?? info.size;
  if (!range && size > WHOLE_MAX) throw new Refusal("too-big");

  const offset = range ? toNonNegativeInteger(range.offset) : 0;
  const wanted = range ? Math.min(SLICE_MAX, toNonNegativeInteger(range.length)) : size;
  const length = Math.max(0, Math.min(wanted, size - offset));
  if (length === 0) return "";
  const part = decrypted?.subarray(offset, offset + length) ?? (await readPart(file, offset, length));
  return part.toString("base64");
}

async function readPart(path: string, offset: number, length: number): Promise<Buffer> {
  const handle = await open(path);
  try {
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(length), 0, length, offset);
    return buffer.subarray(0, bytesRead);
  } finally {
    await handle.close();
  }
}

const toNonNegativeInteger = (value: unknown): number => Math.max(0, Math.trunc(Number(value)) || 0);
