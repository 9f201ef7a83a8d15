import { base64 } from "../../bridge/base64";
import { embedPictures, listBlobUrls } from "../../common/draftPictures";
import type { Draft } from "../../common/records/drafts";

/**
 * Embedded pictures of open drafts. The editor, the store and every save refer to a picture by a short blob
 * URL. Its bytes are sent to the core once per draft, however often the draft is saved.
 */

interface HeldPicture {
  dataUrl: string;
  sizeBytes: number;
}

const pictureByUrl = new Map<string, HeldPicture>();
const urlByDataUrl = new Map<string, string>();
/** The pictures that the core already has, by draft. */
const sentPictures = new Map<string, Set<string>>();

const DATA_URL = /^data:(image\/[a-z0-9.+-]+);base64,/i;

/** Returns the short URL for an embedded picture; ordinary URLs are returned unchanged. */
export function holdPicture(src: string): string {
  const known = urlByDataUrl.get(src);
  if (known) return known;
  // A blob URL from another page can't be resolved, here or by the recipient.
  if (src.startsWith("blob:") && !pictureByUrl.has(src)) return "";
  const [start, type] = DATA_URL.exec(src) ?? [];
  if (start === undefined) return src;
  try {
    const bytes = base64.decode(src.slice(start.length));
    const url = URL.createObjectURL(new Blob([bytes], { type }));
    urlByDataUrl.set(src, url);
    pictureByUrl.set(url, { dataUrl: src, sizeBytes: bytes.length });
    return url;
  } catch {
    return src;
  }
}

/** The data URL of a held picture, for use outside this page. */
export const dataUrlOf = (url: string) => pictureByUrl.get(url)?.dataUrl ?? url;

/** The HTML with its pictures embedded, for use outside this page. */
export const withEmbeddedPictures = (html: string) => embedPictures(html, dataUrlOf);

/** The size in bytes of each embedded picture, once per occurrence. */
export function pictureSizes(html: string): number[] {
  return listBlobUrls(html).flatMap((url) => pictureByUrl.get(url)?.sizeBytes ?? []);
}

const heldIn = (html: string) => new Set(listBlobUrls(html).filter((url) => pictureByUrl.has(url)));

/** Sends the core the pictures that it needs to save or send the draft. It keeps them for later requests. */
export function sendPicturesToCore({ id, html }: Pick<Draft, "id" | "html">): void {
  const sent = sentPictures.get(id) ?? new Set();
  const missing = [...heldIn(html)].filter((url) => !sent.has(url));
  if (missing.length === 0) return;
  sentPictures.set(id, new Set([...sent, ...missing]));
  for (const url of missing) {
    const picture = { [url]: pictureByUrl.get(url)!.dataUrl };
    mail.compose.holdPictures(id, picture).catch(() => sentPictures.get(id)?.delete(url));
  }
}

/** Releases the pictures of a closed draft, except those that were copied into an open one. */
export function releasePictures(
  { id, html }: Pick<Draft, "id" | "html">,
  openDrafts: readonly Draft[],
): void {
  if (sentPictures.delete(id)) mail.compose.releasePictures(id).catch(() => {});
  for (const url of heldIn(html)) {
    if (openDrafts.some((draft) => draft.html.includes(url))) continue;
    urlByDataUrl.delete(pictureByUrl.get(url)!.dataUrl);
    pictureByUrl.delete(url);
    URL.revokeObjectURL(url);
  }
}
