import { base64 } from "../../bridge/base64";
import { embedPictures, namedPictures } from "../../common/namedPictures";
import type { Draft } from "../../common/records/drafts";

/**
 * Embedded pictures of open drafts. The editor, the store and every save refer to a picture by a short blob
 * URL. Its bytes are sent to the core once per draft, however often the draft is saved.
 */

interface HeldPicture {
  dataUrl: string;
  bytes: number;
}

const pictures = new Map<string, HeldPicture>();
const addresses = new Map<string, string>();
/** The pictures that the core already has, by draft. */
const handedOver = new Map<string, Set<string>>();

const DATA_URL = /^data:(image\/[a-z0-9.+-]+);base64,/i;

/** Returns the short URL for an embedded picture; ordinary URLs are returned unchanged. */
export function holdPicture(src: string): string {
  const known = addresses.get(src);
  if (known) return known;
  // A blob URL from another page can't be resolved, here or by the recipient.
  if (src.startsWith("blob:") && !pictures.has(src)) return "";
  const [start, type] = DATA_URL.exec(src) ?? [];
  if (start === undefined) return src;
  try {
    const bytes = base64.decode(src.slice(start.length));
    const address = URL.createObjectURL(new Blob([bytes], { type }));
    addresses.set(src, address);
    pictures.set(address, { dataUrl: src, bytes: bytes.length });
    return address;
  } catch {
    return src;
  }
}

/** The data URL of a held picture, for use outside this page. */
export const dataUrlOf = (address: string) => pictures.get(address)?.dataUrl ?? address;

/** The HTML with its pictures embedded, for use outside this page. */
export const withPictures = (html: string) => embedPictures(html, dataUrlOf);

/** The size in bytes of each embedded picture, once per occurrence. */
export function pictureSizes(html: string): number[] {
  return namedPictures(html).flatMap((address) => pictures.get(address)?.bytes ?? []);
}

const heldIn = (html: string) => new Set(namedPictures(html).filter((address) => pictures.has(address)));

/** Sends the core the pictures that it needs to save or send the draft. It keeps them for later requests. */
export function handOverPictures({ id, html }: Pick<Draft, "id" | "html">): void {
  const sent = handedOver.get(id) ?? new Set();
  const missing = [...heldIn(html)].filter((address) => !sent.has(address));
  if (missing.length === 0) return;
  handedOver.set(id, new Set([...sent, ...missing]));
  for (const address of missing) {
    const picture = { [address]: pictures.get(address)!.dataUrl };
    mail.compose.holdPictures(id, picture).catch(() => handedOver.get(id)?.delete(address));
  }
}

/** Releases the pictures of a closed draft, except those that were copied into an open one. */
export function releasePictures({ id, html }: Pick<Draft, "id" | "html">, open: readonly Draft[]): void {
  if (handedOver.delete(id)) mail.compose.releasePictures(id).catch(() => {});
  for (const address of heldIn(html)) {
    if (open.some((draft) => draft.html.includes(address))) continue;
    addresses.delete(pictures.get(address)!.dataUrl);
    pictures.delete(address);
    URL.revokeObjectURL(address);
  }
}
