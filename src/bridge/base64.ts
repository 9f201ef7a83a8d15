import type { Base64Codec } from "../common/wire/format";

declare global {
  interface Uint8Array {
    toBase64?(): string;
  }
  interface Uint8ArrayConstructor {
    fromBase64?(text: string): Uint8Array<ArrayBuffer>;
  }
}

/** Base64 for the page, using the browser's own functions where available. */
export const base64 = {
  encode(bytes: Uint8Array): string {
    if (bytes.toBase64) return bytes.toBase64();
    let text = "";
    for (let at = 0; at < bytes.length; at += 8192)
      text += String.fromCharCode(...bytes.subarray(at, at + 8192));
    return btoa(text);
  },
  decode: (text: string): Uint8Array<ArrayBuffer> =>
    Uint8Array.fromBase64?.(text) ?? Uint8Array.from(atob(text), (char) => char.charCodeAt(0)),
} satisfies Base64Codec;
