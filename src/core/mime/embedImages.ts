import { Readable } from "node:stream";
import { ID_DOMAIN } from "../../common/draftMessageIds";
import { type DraftPictures, embedPictures } from "../../common/draftPictures";
import { parseHtml } from "../../common/html/parseHtml";
import { inSlices } from "../turns";

const EXT_BY_MIME: Record<string, string> = {
  "image/png": "png",
  "image/jpeg": "jpg",
  "image/gif": "gif",
  "image/webp": "webp",
  "image/svg+xml": "svg",
  "image/bmp": "bmp",
};

const DATA_SOURCE = /(?:^|[\s"'/])src\s*=\s*(["'])data:(image\/[a-z0-9.+-]+);base64,/i;

interface InlineImage {
  filename: string;
  contentType: string;
  cid: string;
  content: Readable;
  contentDisposition: "inline";
}

const DATA_URL = /^data:(image\/[a-z0-9.+-]+);base64,/i;

/** The pictures of one message, each a part of it; the same picture becomes one part. */
class InlineImages {
  private readonly parts = new Map<string, InlineImage>();
  private readonly stamp = Date.now().toString(36);

  get all(): InlineImage[] {
    return [...this.parts.values()];
  }

  /** Adds a picture and returns the URL by which the HTML shows it. */
  add(type: string, base64: string): string {
    const n = this.parts.size + 1;
    const part = this.parts.get(base64) ?? {
      filename: `image${n}.${EXT_BY_MIME[type.toLowerCase()] ?? "bin"}`,
      contentType: type,
      cid: `img${n}.${this.stamp}@${ID_DOMAIN}`,
      content: Readable.from(decodeInSlices(base64)),
      contentDisposition: "inline",
    };
    this.parts.set(base64, part);
    return `cid:${part.cid}`;
  }
}

async function* decodeInSlices(base64: string): AsyncGenerator<Buffer> {
  yield* inSlices(Buffer.from(base64, "base64"));
}

/**
 * Turns the pictures of HTML into parts of the message: those inside it as data URLs, and those in `pictures`, which
 * a draft refers to by the window's blob URLs.
 */
export function embedDataImages(
  html: string,
  pictures: DraftPictures = new Map(),
): { html: string; images: InlineImage[] } {
  const images = new InlineImages();
  const embedded = embedPictures(replaceDataUrls(html, images), (url) => {
    const dataUrl = pictures.get(url) ?? "";
    const [start, type] = DATA_URL.exec(dataUrl) ?? [];
    return start && type ? images.add(type, dataUrl.slice(start.length)) : url;
  });
  return { html: embedded, images: images.all };
}

function replaceDataUrls(html: string, images: InlineImages): string {
  if (!html.includes(";base64,")) return html;
  const pieces: string[] = [];
  let at = 0;
  for (const { name, attrStart, attrEnd } of parseHtml(html).els) {
    if (name !== "img") continue;
    const source = DATA_SOURCE.exec(html.slice(attrStart, attrEnd));
    if (!source) continue;
    const [, quote = "", type = ""] = source;
    const dataStart = attrStart + source.index + source[0].length;
    const dataEnd = html.indexOf(quote, dataStart);
    const data = html.slice(dataStart, dataEnd);
    if (!data || /[^a-z0-9+/=\s]/i.test(data)) continue;
    pieces.push(html.slice(at, html.lastIndexOf(quote, dataStart) + 1), images.add(type, data));
    at = dataEnd;
  }
  return pieces.join("") + html.slice(at);
}
