import { isUtf8 } from "node:buffer";
import { Readable, type Transform } from "node:stream";
import { buffer } from "node:stream/consumers";
import { TextDecoder } from "node:util";
import type { MimeNode } from "@zone-eu/mailsplit";
import { inSlices, joinInTurns } from "../turns";

/**
 * A header may only contain ASCII or UTF-8, and a text must declare its charset. Old programs, above all Thai ones, wrote
 * both in their own charset, and never said so.
 */

const WESTERN = "windows-1252";
const THAI = "windows-874";
/** Programs declare the Western charset for any text, above all for Thai, and text in UTF-16 has no ASCII letters. */
const UNRELIABLE = [WESTERN, "utf-16le", "utf-16be"];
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
  return fields.map((field) => decodeText(Buffer.from(field, "latin1"), charset)).join("");
}

/** Decodes a text whose charset can be missing or wrong. */
function decodeText(bytes: Buffer, charset: string | null | undefined): string {
  if (isUtf8(bytes)) return bytes.toString();
  const declared = decoderFor(charset);
  const text = declared && !UNRELIABLE.includes(declared.encoding) ? decode(declared, bytes) : null;
  if (text !== null) return text;
  if (isMostlyUtf8(bytes)) return bytes.toString();
  const thai = decode(decoderFor(THAI), bytes);
  return thai && THAI_WORD.test(thai) ? thai : (decode(decoderFor(WESTERN), bytes) ?? "");
}

/** Whether only a few letters are damaged, as when a program has cut a text off or folded it in the middle of a letter. */
function isMostlyUtf8(text: Buffer): boolean {
  const letters = text.toString().replace(/\p{ASCII}+/gu, "");
  return letters.replaceAll("\ufffd", "").length > letters.length / 2;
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

/** Whether the reader shows a text that doesn't tell its charset. Old programs declare ASCII for any text. */
const isUndeclared = ({ contentType, disposition, charset }: MimeNode): boolean =>
  /^text\/(?:plain|html)$/.test(contentType || "") &&
  /^(?:inline)?$/.test(disposition || "") &&
  /^(?:(?:us-)?ascii)?$/i.test(charset || "");

async function sendThrough(data: Uint8Array, through: Transform): Promise<Buffer> {
  through.end(data);
  return buffer(through);
}

async function textToUtf8(node: MimeNode, body: Uint8Array): Promise<Uint8Array> {
  const text = await sendThrough(body, node.getDecoder());
  const [, charset] = /<meta\s[^>]*charset=["']?([\w-]+)/i.exec(text.toString("latin1", 0, 1024)) ?? [];
  return sendThrough(Buffer.from(decodeText(text, charset)), node.getEncoder());
}

/** Converts the headers of a message and its parts, which contain the names of files, and texts without a charset. */
export async function toUtf8(raw: Uint8Array): Promise<Uint8Array> {
  const { Splitter } = await import("@zone-eu/mailsplit");
  const splitter = new Splitter({ maxChildNodes: Number.POSITIVE_INFINITY });
  const parts: { node: MimeNode; body: Buffer[]; data: Buffer[] }[] = [];
  for await (const chunk of Readable.from(inSlices(raw), { objectMode: false }).pipe(splitter)) {
    if (chunk.type === "node") parts.push({ node: chunk, body: [], data: [] });
    else if (chunk.type === "body") parts.at(-1)!.body.push(chunk.value);
    else parts.at(-1)!.data.push(chunk.value);
  }
  const charset = parts.find(({ node }) => node.charset)?.node.charset || null;
  const pieces: Uint8Array[] = [];
  for (const { node, body, data } of parts) {
    pieces.push(Buffer.from(decodeHeader(node.getHeaders(), charset)));
    if (isUndeclared(node)) pieces.push(await textToUtf8(node, Buffer.concat(body)));
    else for (const chunk of body) pieces.push(chunk);
    for (const chunk of data) pieces.push(chunk);
  }
  return joinInTurns(pieces);
}
