import type { Draft } from "./records/drafts";

/** An embedded picture, which a draft refers to by its blob URL in the window's page. */
const BLOB_PICTURE = /(<img\b[^>]*?\ssrc=")(blob:[^"]+)/gi;

/** The pictures as data URLs, by the blob URLs that the draft uses. */
export type DraftPictures = ReadonlyMap<string, string>;

export function listBlobUrls(html: string): string[] {
  return [...html.matchAll(BLOB_PICTURE)].map(([, , url]) => url!);
}

/** Replaces the blob URLs of pictures with data URLs or, in an outgoing message, with `cid:` URLs. */
export function embedPictures(html: string, dataUrlOf: (url: string) => string): string {
  return html.replace(BLOB_PICTURE, (_, start: string, url: string) => start + dataUrlOf(url));
}

/** The draft ready for sending, with its pictures embedded in the HTML. */
export function embedDraftPictures(draft: Draft, pictures: DraftPictures): Draft {
  if (pictures.size === 0) return draft;
  return { ...draft, html: embedPictures(draft.html, (url) => pictures.get(url) ?? url) };
}
