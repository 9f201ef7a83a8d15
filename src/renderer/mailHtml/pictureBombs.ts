import { base64 } from "../../bridge/base64";
import { areTooLargeFor, countPixels, isTooLargeFor } from "../../common/decompressionBomb";
import { isSvgBomb } from "../../common/svgBomb";
import { replaceWithAltText, trimUrl } from "./pictures";

/**
 * Pictures that are embedded in HTML as data URLs, and that would hang the window or use up the memory when they are
 * drawn. All HTML from outside passes through here, in the reader and in the composer.
 */

/** Enough for the dimensions of nearly every picture. Decoding a whole photo takes much longer. */
const HEAD_CHARS = 64 * 1024;

/** Where HTML can name a picture. The style comes first, since a removed picture's alternative text takes it over. */
const PICTURE_ATTRIBUTES = ["style", "srcset", "poster", "background", "src"];
const MAY_HAVE_PICTURES = PICTURE_ATTRIBUTES.map((name) => `[${name}]`).join();

interface EmbeddedPicture {
  pixels: number;
  /** The approximate size of its file. */
  bytes: number;
}

/** Reads a picture's dimensions. Browsers ignore the type that its URL gives, except for drawings. */
function readPicture(url: string): EmbeddedPicture {
  const [start, type] = /^data:([^,]*),/i.exec(url) ?? [];
  if (start === undefined) return { pixels: 0, bytes: 0 };
  const isBase64 = /;\s*base64\s*$/i.test(type!);
  const decode = isBase64 ? decodeBase64 : decodeText;
  const head = decode(url.slice(start.length, start.length + HEAD_CHARS));
  const pixels = countPixels(head, { isWhole: false }) ?? countPixels(decode(url.slice(start.length))) ?? 0;
  return { pixels, bytes: (url.length - start.length) * (isBase64 ? 0.75 : 1) };
}

function decodeBase64(data: string): Uint8Array {
  const digits = (data.includes("%") ? unescapeUrl(data) : data).replace(/[^a-z0-9+/]+/gi, "");
  return base64.decode(digits.slice(0, digits.length - (digits.length % 4)));
}

function decodeText(data: string): Uint8Array {
  // Half of a character pair can't be encoded.
  const ascii = data.replace(/\p{Surrogate}/gu, "?").replace(/[^\x00-\x7f]+/g, encodeURIComponent);
  return Uint8Array.from(unescapeUrl(ascii), (char) => char.charCodeAt(0));
}

/** Returns one character for each byte. */
const unescapeUrl = (text: string) =>
  text.replace(/%([\da-f]{2})/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)));

function isSvgBombUrl(url: string): boolean {
  const [, type, data = ""] = /^data:\s*(image\/svg[^,]*),(.*)$/is.exec(url) ?? [];
  if (!type) return false;
  try {
    const content = decodeURIComponent(data);
    return isSvgBomb(/;\s*base64\s*$/i.test(type) ? atob(content) : content);
  } catch {
    return true;
  }
}

/** Whether drawing the picture at this URL could hang the window. */
export function isPictureBombUrl(url: string): boolean {
  const trimmed = trimUrl(url);
  const { pixels, bytes } = readPicture(trimmed);
  return isTooLargeFor(pixels, bytes) || isSvgBombUrl(trimmed);
}

/** Removes the pictures that are too large to be drawn, each alone or all together. */
export class PictureBombRemover {
  /** Whether each picture may be shown. The browser decodes it once, however often it appears. */
  private readonly known = new Map<string, boolean>();
  private readonly total: EmbeddedPicture = { pixels: 0, bytes: 0 };

  removeFrom(root: HTMLElement): void {
    for (const element of root.querySelectorAll(MAY_HAVE_PICTURES)) {
      for (const name of PICTURE_ATTRIBUTES) {
        const value = element.getAttribute(name);
        if (!value || this.allowsAll(urlsInAttribute(name, value))) continue;
        if (name === "style") element.setAttribute(name, withoutDataUrls(value));
        else element.removeAttribute(name);
        if (name === "src" && element.localName === "img") replaceWithAltText(element as HTMLImageElement);
      }
    }
    for (const sheet of root.querySelectorAll("style")) {
      const css = sheet.textContent;
      if (!this.allowsAll(urlsInCss(css))) sheet.textContent = withoutDataUrls(css);
    }
  }

  private allowsAll(urls: string[]): boolean {
    return urls.every((url) => this.allows(url));
  }

  private allows(url: string): boolean {
    const known = this.known.get(url);
    if (known !== undefined) return known;
    const { pixels, bytes } = readPicture(url);
    const { total } = this;
    const isAllowed =
      !isTooLargeFor(pixels, bytes) &&
      !areTooLargeFor(total.pixels + pixels, total.bytes + bytes) &&
      !isSvgBombUrl(url);
    if (isAllowed) {
      total.pixels += pixels;
      total.bytes += bytes;
    }
    this.known.set(url, isAllowed);
    return isAllowed;
  }
}

/**
 * The data URLs in a text, each up to the next one. What follows a URL doesn't matter here, and its end can't be found
 * for certain.
 */
function urlsIn(text: string): string[] {
  const urls = trimUrl(text);
  const starts = Array.from(urls.matchAll(/data:/gi), ({ index }) => index);
  return starts.map((start, position) => urls.slice(start, starts[position + 1]));
}

function urlsInAttribute(name: string, value: string): string[] {
  if (name === "style") return urlsInCss(value);
  // A photo's URL is too long to be searched for others.
  return name === "srcset" ? urlsIn(value) : [trimUrl(value)];
}

const urlsInCss = (css: string): string[] => urlsIn(css.includes("\\") ? resolveEscapes(css) : css);

const resolveEscapes = (css: string): string =>
  css.replace(/\\(?:([\da-f]{1,6})\s?|[\n\r\f]|([\s\S]))/gi, (_, code?: string, char = "") => {
    const point = Number.parseInt(code ?? "", 16);
    return point <= 0x10ffff ? String.fromCodePoint(point) : char;
  });

/** Empties the data URLs. Only an attack writes one with escapes; its style is then removed as a whole. */
function withoutDataUrls(css: string): string {
  const emptied = css.replace(/data:/gi, "data:,");
  return urlsInCss(emptied).every((url) => url.startsWith("data:,")) ? emptied : "";
}
