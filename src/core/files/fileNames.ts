import { extname } from "node:path";

/** File systems allow names of at most 255 bytes. The remainder is reserved for a prefix. */
const NAME_BYTES_MAX = 200;
const EXTENSION_LENGTH_MAX = 20;

/** The last part of an untrusted name, without anything that a file system might refuse; may be empty. */
export function safeFileName(name: string): string {
  const last = name.split(/[\\/]/).at(-1)!;
  return shortFileName(last.replace(/[<>:"|?*\u0000-\u001f]/g, "_").replace(/^\.*$/, ""));
}

/** The same for a file that the user saves. A leading dot would hide it, and could turn it into a start-up file. */
export const savedFileName = (name: string): string => safeFileName(name).replace(/^(?=\.)/, "_");

/** A name that no file system or shell can misinterpret. */
export const plainFileName = (name: string) => shortFileName(name.replace(/[^A-Za-z0-9._ -]/g, "_"));

/** Shortens a long name, keeping its extension. */
function shortFileName(name: string): string {
  const bytes = Buffer.from(name);
  if (bytes.length <= NAME_BYTES_MAX) return name;
  const extension = extname(name).slice(0, EXTENSION_LENGTH_MAX);
  const room = NAME_BYTES_MAX - Buffer.byteLength(extension);
  // The cut may split a character.
  return (
    bytes
      .subarray(0, room)
      .toString()
      .replace(/\ufffd$/, "") + extension
  );
}
