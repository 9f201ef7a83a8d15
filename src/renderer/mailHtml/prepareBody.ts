import type { Pieces } from "./foldQuotes";
import { removeHeavyStyles } from "./heavyStyles";
import { blockRemoteImages, removeEndlessPictures, resolveCidImages } from "./pictures";
import { removePiledMarks } from "./piledMarks";
import { sanitize } from "./sanitize";
import { shorten } from "./shorten";

/** A body ready for its frame: clean HTML. */
export interface CleanBody extends Pieces {
  /** Pictures that would have come from the network. */
  blocked: number;
  /** Whether the frame may load pictures from the network. */
  remotePictures: boolean;
  /** Only the beginning is in here. */
  isShortened: boolean;
}

interface Preparation {
  remotePictures: boolean;
  /** However long that takes to draw. */
  whole?: boolean;
  resolveCid: (contentId: string) => string | undefined;
}

export function prepareBody(parts: Pieces, { remotePictures, whole, resolveCid }: Preparation): CleanBody {
  let blocked = 0;
  let isShortened = false;
  const clean = (html: string) => {
    if (!html) return "";
    const shown = whole ? html : shorten(html);
    isShortened ||= shown.length < html.length;
    const body = sanitize(shown);
    removeHeavyStyles(body);
    removeEndlessPictures(body);
    removePiledMarks(body);
    resolveCidImages(body, resolveCid);
    if (!remotePictures) blocked += blockRemoteImages(body);
    return body.innerHTML;
  };
  const [visible, quoted, trailing] = [parts.visible, parts.quoted, parts.trailing].map(clean);
  return { visible: visible!, quoted: quoted!, trailing: trailing!, blocked, remotePictures, isShortened };
}
