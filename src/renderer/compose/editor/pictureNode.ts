import Image from "@tiptap/extension-image";
import { isPictureBombUrl } from "../../mailHtml/pictureBombs";
import { holdPicture } from "../pagePictures";

/** The width of a message's text, which is also the maximum width of a new picture. */
export const CONTENT_PX = 600;
export const PICTURE_WIDTH_MIN = 40;
export const PICTURE_WIDTH_MAX = 4000;

const clampPx = (width: number) => Math.max(1, Math.min(PICTURE_WIDTH_MAX, Math.round(width)));

function parsePx(text: string): number | null {
  const px = /^\d+(?:\.\d+)?(?:px)?$/i.test(text.trim()) ? Number.parseFloat(text) : 0;
  return px > 0 ? clampPx(px) : null;
}

function parseWidth(element: HTMLElement): number | null {
  const text = element.getAttribute("width") ?? element.style.width;
  return parsePx(text === "100%" ? element.style.maxWidth : text);
}

/** Needed for quoted mail, which may stretch a one-pixel picture into a line or give only the height of a logo. */
function parseHeight(element: HTMLElement): number | null {
  const { height, maxHeight } = element.style;
  const stated = parsePx(element.getAttribute("height") ?? height);
  const limit = parsePx(maxHeight);
  if (stated && (height !== "auto" || stated === limit)) return stated;
  return parseWidth(element) ? null : limit;
}

/** Uses a maximum rather than a fixed height, so that a picture keeps its proportions when it shrinks. */
const writeHeight = ({ height }: Record<string, unknown>) =>
  height ? { height, style: `height: auto; max-height: ${height}px` } : {};

const writeWidth = ({ width }: Record<string, unknown>) =>
  width ? { width, style: `width: ${width}px; max-width: 100%; height: auto` } : {};

/** The source is untrusted, since a reply can quote a stranger's mail. */
function parseSource(element: HTMLElement): string {
  const source = element.getAttribute("src") ?? "";
  return isPictureBombUrl(source) ? "" : holdPicture(source);
}

/** An inline picture. Embedded ones are held outside the document, which refers to them by a short URL. */
export const SizedImage = Image.extend({
  addAttributes: () => ({
    src: { default: null, parseHTML: parseSource },
    // Otherwise the toolkit would turn "2026" into a number.
    alt: { default: null, parseHTML: (element) => element.getAttribute("alt") },
    title: { default: null, parseHTML: (element) => element.getAttribute("title") },
    width: { default: null, parseHTML: parseWidth, renderHTML: writeWidth },
    height: { default: null, parseHTML: parseHeight, renderHTML: writeHeight },
  }),
}).configure({ inline: true, allowBase64: true });
