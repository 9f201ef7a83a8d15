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

/** Pictures that have their place in a text while they are still being prepared. The promises settle when they are ready. */
const unfinishedPictures = new Map<string, Promise<void>>();
/** What became of them: an undo or a paste can still bring back the first URL. */
const finishedPictures = new Map<string, FinishedPicture>();

interface FinishedPicture {
  url: string;
  width: number | null;
}

const BLOB_PICTURE = /<img\b[^>]*?\ssrc="(blob:[^"]+)"(?:[^">]|"[^"]*")*>/gi;
const DATA_URL = /^data:(image\/[a-z0-9.+-]+);base64,/i;

/** Returns the short URL for an embedded picture; ordinary URLs are returned unchanged. */
export function holdPicture(src: string): string {
  const known = urlByDataUrl.get(src);
  if (known) return known;
  // A blob URL from another page can't be resolved, here or by the recipient.
  const isFromHere = pictureByUrl.has(src) || unfinishedPictures.has(src) || finishedPictures.has(src);
  if (src.startsWith("blob:") && !isFromHere) return "";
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

/**
 * Returns a URL for a picture that is still being prepared. Until it is ready, the URL shows nothing: drawing a huge
 * original would block the window.
 */
export function addUnfinishedPicture(preparing: Promise<{ src: string; width: number | null }>): string {
  const url = URL.createObjectURL(new Blob());
  const finish = async () => {
    try {
      const { src, width } = await preparing;
      finishedPictures.set(url, { url: holdPicture(src), width });
    } finally {
      unfinishedPictures.delete(url);
      URL.revokeObjectURL(url);
    }
  };
  unfinishedPictures.set(url, finish());
  return url;
}

/** Whether there have been any since the page was loaded. */
export const hasPreparedPictures = () => unfinishedPictures.size + finishedPictures.size > 0;
/** Settles when the picture is ready; undefined if it isn't being prepared. */
export const unfinishedPictureOf = (url: string) => unfinishedPictures.get(url);
export const finishedPictureOf = (url: string) => finishedPictures.get(url);

/** The HTML as it can be saved meanwhile. */
export const withoutUnfinishedPictures = (html: string) =>
  unfinishedPictures.size === 0
    ? html
    : html.replace(BLOB_PICTURE, (picture, url) => (unfinishedPictures.has(url) ? "" : picture));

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
