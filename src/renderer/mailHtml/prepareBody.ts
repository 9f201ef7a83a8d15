import { bodyAttributes, removeFrameOverrides } from "./bodyAttributes";
import type { BodyPieces } from "./foldQuotes";
import { removeHeavyStyles } from "./heavyStyles";
import { removeHeavyCellSpans } from "./heavyTables";
import { limitCombiningMarks } from "./limitCombiningMarks";
import { PictureBombRemover } from "./pictureBombs";
import { blockRemoteImages, resolveCidImages } from "./pictures";
import { sanitize } from "./sanitize";
import { serialise } from "./serialise";
import { shorten } from "./shorten";

/** A body ready for its frame: clean HTML. */
export interface CleanBody extends BodyPieces {
  /** The colours, font and direction that the mail gives its body. */
  attributes: Record<string, string>;
  /** The number of remote pictures that were blocked. */
  blockedCount: number;
  /** Whether the frame may load pictures from the network. */
  allowsRemotePictures: boolean;
  /** Whether this is only the beginning of the mail. */
  isShortened: boolean;
}

interface Preparation {
  allowsRemotePictures: boolean;
  /** Keep the whole mail, however long it takes to draw. */
  whole?: boolean;
  resolveCid: (contentId: string) => string | undefined;
}

export function prepareBody(
  pieces: BodyPieces,
  { allowsRemotePictures, whole, resolveCid }: Preparation,
): CleanBody {
  let blockedCount = 0;
  let isShortened = false;
  let attributes: CleanBody["attributes"] | undefined;
  const pictureBombs = new PictureBombRemover();
  const clean = (html: string) => {
    if (!html) return "";
    const shown = whole ? html : shorten(html);
    isShortened ||= shown.length < html.length;
    const root = sanitize(shown);
    const { body } = root.ownerDocument;
    removeFrameOverrides(body);
    removeHeavyStyles(root);
    removeHeavyCellSpans(root);
    limitCombiningMarks(root);
    resolveCidImages(root, resolveCid);
    pictureBombs.removeFrom(root);
    if (!allowsRemotePictures) blockedCount += blockRemoteImages(root);
    attributes ??= bodyAttributes(body);
    return serialise(body);
  };
  const [visible, quoted, trailing] = [pieces.visible, pieces.quoted, pieces.trailing].map(clean);
  return {
    visible: visible!,
    quoted: quoted!,
    trailing: trailing!,
    attributes: attributes ?? {},
    blockedCount,
    allowsRemotePictures,
    isShortened,
  };
}
