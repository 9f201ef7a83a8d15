import { isUtf8 } from "node:buffer";
import { Readable } from "node:stream";
import { TextDecoder } from "node:util";
import { inSlices, joinInTurns } from "../turns";

/**
 * A header may only contain ASCII or UTF-8. Old programs, above all Thai ones, wrote it in the charset of the text,
 * and never said so.
 */

/** Programs declare it for any text, above all for Thai, and no text is invalid in it. */
const WESTERN = "windows-1252";
const THAI = "windows-874";
/**
 * In Western charsets, the letters up to U+0E1F are signs such as "¡" and "»", and the others are accented letters. No
 * Western text mixes the two within a word, or has four accented letters in a row. But "¡¡¡" and "åäö" are common.
 */
const THAI_WORD =
  /[\u0e01-\u0e1f][\u0e20-\u0e5b]+[\u0e01-\u0e1f]|[\u0e20-\u0e5b][\u0e01-\u0e1f]+[\u0e20-\u0e5b]|[\u0e01-\u0e5b][\u0e20-\u0e5b]{3}/;

/** Reads a header that isn't UTF-8 in the charset of the message's text, which can be missing or wrong. */
export function decodeHeader(header: Uint8Array, charset: string | null | undefined): string {
  const bytes = Buffer.from(header.buffer, header.byteOffset, header.byteLength);
  // Field by field, since some are UTF-8 all the same.
  const fields = bytes.toString("latin1").split(/(?<=\n)(?![ \t])/);
  return fields.map((field) => decodeField(Buffer.from(field, "latin1"), charset)).join("");
}

function decodeField(field: Buffer, charset: string | null | undefined): string {
  if (isUtf8(field)) return field.toString();
  const declared = decoderFor(charset);
  const text = declared && declared.encoding !== WESTERN ? decode(declared, field) : null;
  // In UTF-16, the field would swallow its own name and the line break.
  if (text?.startsWith(field.toString("latin1", 0, field.indexOf(":") + 1))) return text;
  if (isMostlyUtf8(field)) return field.toString();
  const thai = decode(decoderFor(THAI), field);
  return thai && THAI_WORD.test(thai) ? thai : (decode(decoderFor(WESTERN), field) ?? "");
}

/** Whether only a few letters are damaged, as when a program has cut a text off or folded it in the middle of a letter. */
function isMostlyUtf8(field: Buffer): boolean {
  const letters = field.toString().match(/[^\p{ASCII}]/gu) ?? [];
  return letters.filter((letter) => letter === "\ufffd").length < letters.length / 2;
}

/** Null if the charset is missing or unknown. */
function decoderFor(charset: string | null | undefined): TextDecoder | null {
  try {
    return charset ? new TextDecoder(charset, { fatal: true }) : null;
  } catch {
    return null;
  }
}

/** Null if the bytes can't be a text in this charset. */
function decode(decoder: TextDecoder | null, bytes: Uint8Array): string | null {
  try {
    return decoder?.decode(bytes) ?? null;
  } catch {
    return null;
  }
}

/** The message with all of its headers in UTF-8, those of its parts included, which contain the names of files. */
export async function withUtf8Headers(raw: Uint8Array): Promise<Uint8Array> {
  if (isUtf8(raw)) return raw;
  const { Splitter } = await import("@zone-eu/mailsplit");
  const splitter = new Splitter({ maxChildNodes: Number.POSITIVE_INFINITY });
  const unreadable: { start: number; end: number }[] = [];
  let charset: string | null = null;
  let end = 0;
  for await (const chunk of Readable.from(inSlices(raw), { objectMode: false }).pipe(splitter)) {
    const start = end;
    end += (chunk.type === "node" ? chunk.getHeaders() : chunk.value).length;
    if (chunk.type !== "node") continue;
    if (!isUtf8(raw.subarray(start, end))) unreadable.push({ start, end });
    if (/^text\//i.test(chunk.contentType || "text/")) charset ??= chunk.charset || null;
  }
  const pieces: Uint8Array[] = [];
  let copied = 0;
  for (const header of unreadable) {
    pieces.push(raw.subarray(copied, header.start));
    pieces.push(Buffer.from(decodeHeader(raw.subarray(header.start, header.end), charset)));
    copied = header.end;
  }
  return copied === 0 ? raw : joinInTurns([...pieces, raw.subarray(copied)]);
}
