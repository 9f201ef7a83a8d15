/**
 * How a value crosses between core and page. Each side hands texts ("chunks") to the other in order; a large value
 * goes as many small ones, so that neither side is busy with it for long. Byte arrays, as base64, and long texts are
 * detached from the value and follow its JSON.
 *
 * `{ name: "a", file: <3 bytes> }` travels as two chunks:
 *
 *     .[{"name":"a","file":null},[[["file"],3]]]
 *     ~AQID
 */

/** Characters per chunk; the page takes a few milliseconds to read one. */
export const CHUNK_SIZE = 256 * 1024;

/** The first character of a chunk says what it carries, so the reader can find the next value after a broken one. */
export const MORE_JSON = "+";
export const LAST_JSON = ".";
export const CONTENT = "~";

export type Path = (string | number)[];

/**
 * A place in the JSON whose content follows separately, with its length in bytes, or in characters for "text". A
 * length of `null` stands for `undefined`.
 */
export type DetachedContent = [path: Path, length: number | null, kind?: "text"];

export interface Base64Codec {
  encode(bytes: Uint8Array): string;
  decode(text: string): Uint8Array;
}
