import type { Attachment } from "../records/messages";

const PICTURE_SOURCE =
  /\b(?:src|background)\s*=\s*(?:["']\s*)?cid:([^"'<>\s]+)|\burl\(["']?cid:([^"'()<>\s]+)/gi;
/** A limit, so that a mail with endless pictures doesn't block the program. */
const PICTURES_MAX = 10_000;
const PICTURE_NAME = /\.(?:png|jpe?g|gif|webp|bmp|avif|svg)$/i;

/** Normalises a part's content id for comparison: mail programs write it in several ways. */
export function normalizeContentId(id: string): string {
  const bare = (text: string) => text.replace(/[<>]/g, "").trim().toLowerCase();
  try {
    return bare(decodeURIComponent(id));
  } catch {
    return bare(id);
  }
}

/** The content ids that a mail shows as pictures. */
function shownIds(html: string): ReadonlySet<string> {
  const ids = new Set<string>();
  let left = PICTURES_MAX;
  for (const [, inAttribute, inStyle] of html.matchAll(PICTURE_SOURCE)) {
    if (left-- === 0) break;
    ids.add(normalizeContentId((inAttribute ?? inStyle)!.replaceAll("&amp;", "&")));
  }
  return ids;
}

/**
 * Separates the parts that the text shows as pictures from the attached files. Their "inline" mark doesn't count: many
 * programs put it on files that the text doesn't show.
 */
export function markInline<T extends Pick<Attachment, "contentId" | "mimeType" | "filename">>(
  parts: readonly T[],
  html: string | null | undefined,
): (T & Pick<Attachment, "isInline">)[] {
  const shown = html && parts.some(({ contentId }) => contentId) ? shownIds(html) : new Set<string>();
  return parts.map((part) => {
    const { contentId, mimeType, filename } = part;
    const isPicture = /^image\//i.test(mimeType) || PICTURE_NAME.test(filename);
    return { ...part, isInline: isPicture && contentId !== null && shown.has(normalizeContentId(contentId)) };
  });
}
