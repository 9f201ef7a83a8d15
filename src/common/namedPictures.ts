import type { Draft } from "./records/drafts";

/** An embedded picture that a draft refers to by its address in the window's page. */
const NAMED = /(<img\b[^>]*?\ssrc=")(blob:[^"]+)/gi;

/** The pictures as data URLs, keyed by the address that the draft uses. */
export type DraftPictures = ReadonlyMap<string, string>;

export function namedPictures(html: string): string[] {
  return [...html.matchAll(NAMED)].map(([, , address]) => address!);
}

/** The HTML with the pictures themselves in place of their addresses. */
export function embedPictures(html: string, dataUrlOf: (address: string) => string): string {
  return html.replace(NAMED, (_, start: string, address: string) => start + dataUrlOf(address));
}

/** The draft ready for sending, with its pictures embedded in the HTML. */
export function withPictures(draft: Draft, pictures: DraftPictures): Draft {
  if (pictures.size === 0) return draft;
  return { ...draft, html: embedPictures(draft.html, (name) => pictures.get(name) ?? name) };
}
