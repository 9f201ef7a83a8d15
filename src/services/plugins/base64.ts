import { isTurnOver, nextTurn } from "../../core/turns";

/** Large messages and files are passed to plug-ins as text; neither direction may block the program. */

/** Divisible by 3 and by 4, so that no slice splits a group of three bytes or four characters. */
const SLICE = 3 * 64 * 1024;

export async function toBase64(bytes: Uint8Array): Promise<string> {
  const all = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const parts = [];
  for (let at = 0; at < all.length; at += SLICE) {
    if (isTurnOver()) await nextTurn();
    parts.push(all.toString("base64", at, at + SLICE));
  }
  return parts.join("");
}

/** Null if the text isn't base64. White space is allowed anywhere. */
export async function fromBase64(text: string): Promise<Buffer | null> {
  const clean = await cleanBase64(text);
  if (clean === null) return null;
  const bytes = Buffer.allocUnsafe(Math.ceil((clean.length * 3) / 4));
  let length = 0;
  for (let at = 0; at < clean.length; at += SLICE) {
    if (isTurnOver()) await nextTurn();
    length += bytes.write(clean.slice(at, at + SLICE), length, "base64");
  }
  return bytes.subarray(0, length);
}

/** The text without its white space; null if it contains any other non-base64 characters. */
export async function cleanBase64(text: string): Promise<string | null> {
  const parts = [];
  for (let at = 0; at < text.length; at += SLICE) {
    if (isTurnOver()) await nextTurn();
    const part = text.slice(at, at + SLICE);
    if (/[^A-Za-z0-9+/=\s]/.test(part)) return null;
    parts.push(part.replace(/\s+/g, ""));
  }
  return parts.join("");
}
