import { extname } from "node:path";

/** File systems take names of at most 255 bytes. What is left is for what goes in front. */
const NAME_BYTES = 200;
const EXTENSION_LENGTH = 20;

/** The last part of a name that a stranger chose, without what some file system would refuse; may be empty. */
export function safeFileName(name: string): string {
  const last = name.split(/[\\/]/).at(-1)!;
  return shortFileName(last.replace(/[<>:"|?*\u0000-\u001f]/g, "_").replace(/^\.*$/, ""));
}

/** The same for a file that the user saves. A dot in front would hide it, and may have a system read it at each start. */
export const savedFileName = (name: string): string => safeFileName(name).replace(/^(?=\.)/, "_");

/** For names that no file system and no shell could take for something else. */
export const plainFileName = (name: string) => shortFileName(name.replace(/[^A-Za-z0-9._ -]/g, "_"));

/** Cuts a long name in front of its extension. */
function shortFileName(name: string): string {
  const bytes = Buffer.from(name);
  if (bytes.length <= NAME_BYTES) return name;
  const extension = extname(name).slice(0, EXTENSION_LENGTH);
  const room = NAME_BYTES - Buffer.byteLength(extension);
  // The cut may go through a character.
  return (
    bytes
      .subarray(0, room)
      .toString()
      .replace(/\ufffd$/, "") + extension
  );
}
