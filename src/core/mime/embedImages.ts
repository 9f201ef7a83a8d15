import { ID_DOMAIN } from "../../common/draftCopies";
import { parseHtml } from "../../common/html/parseHtml";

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
  content: Buffer;
  contentDisposition: "inline";
}

/** Turns pictures pasted into HTML as data URLs into parts of the message; the same picture becomes one part. */
export function embedDataImages(html: string): { html: string; images: InlineImage[] } {
  const images = new Map<string, InlineImage>();
  const pieces: string[] = [];
  const stamp = Date.now().toString(36);
  let at = 0;
  if (html.includes(";base64,")) {
    for (const { name, attrStart, attrEnd } of parseHtml(html).els) {
      if (name !== "img") continue;
      const source = DATA_SOURCE.exec(html.slice(attrStart, attrEnd));
      if (!source) continue;
      const [, quote = "", type = ""] = source;
      const dataStart = attrStart + source.index + source[0].length;
      const dataEnd = html.indexOf(quote, dataStart);
      const data = html.slice(dataStart, dataEnd);
      if (!data || /[^a-z0-9+/=\s]/i.test(data)) continue;

      const n = images.size + 1;
      const image = images.get(`${type},${data}`) ?? {
        filename: `image${n}.${EXT_BY_MIME[type.toLowerCase()] ?? "bin"}`,
        contentType: type,
        cid: `img${n}.${stamp}@${ID_DOMAIN}`,
        content: Buffer.from(data, "base64"),
        contentDisposition: "inline",
      };
      images.set(`${type},${data}`, image);
      pieces.push(html.slice(at, html.lastIndexOf(quote, dataStart) + 1), `cid:${image.cid}`);
      at = dataEnd;
    }
  }
  pieces.push(html.slice(at));
  return { html: pieces.join(""), images: [...images.values()] };
}
