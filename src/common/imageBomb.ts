import { isDecompressionBomb } from "./decompressionBomb";
import { isSvgBomb } from "./svgBomb";

/** A Node `Buffer`; this folder doesn't know the type. */
type FileBytes = Uint8Array & { toString(encoding: "latin1"): string };

/** Whether drawing a stranger's picture file of this content type could freeze the window. */
export const isImageBomb = (file: FileBytes, type: string): boolean =>
  isDecompressionBomb(file) || (/^image\/svg/i.test(type) && isSvgBomb(file.toString("latin1")));
