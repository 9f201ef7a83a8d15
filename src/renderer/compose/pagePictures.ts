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
/**
 * The pictures of each open letter, and whether the core has them. Those that the user has removed stay in memory until
 * the letter closes, since Undo can bring them back.
 */
const picturesByDraft = new Map<string, Map<string, boolean>>();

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

/** Sends the core the pictures that it needs to save or send the draft. It keeps them for later requests. */
export function sendPicturesToCore({ id, html }: Pick<Draft, "id" | "html">): void {
  const pictures = picturesByDraft.get(id) ?? new Map<string, boolean>();
  picturesByDraft.set(id, pictures);
  for (const url of listBlobUrls(html)) {
    const picture = pictureByUrl.get(url);
    if (!picture || pictures.get(url)) continue;
    pictures.set(url, true);
    mail.compose.holdPictures(id, { [url]: picture.dataUrl }).catch(() => pictures.set(url, false));
  }
}

/** Releases the pictures of a closed draft, except those that another open one has, too. */
export function releasePictures(draftId: string): void {
  const pictures = picturesByDraft.get(draftId) ?? new Map<string, boolean>();
  picturesByDraft.delete(draftId);
  if (pictures.size > 0) mail.compose.releasePictures(draftId).catch(() => {});
  for (const url of pictures.keys()) {
    if ([...picturesByDraft.values()].some((others) => others.has(url))) continue;
    urlByDataUrl.delete(pictureByUrl.get(url)!.dataUrl);
    pictureByUrl.delete(url);
    URL.revokeObjectURL(url);
  }
}
