import type { EncodedPicture, PageScreenshot } from "../../desktop/desktop";
import { SCREENSHOT_BYTES_MAX } from "./postReport";

const WIDTH_MAX = 1600;
const SMALL_WIDTH = 1000;

export interface Screenshot extends EncodedPicture {
  type: "image/png" | "image/jpeg";
}

/** The first encoding of the screenshot that is small enough to send. */
export async function encodeScreenshot(picture: PageScreenshot): Promise<Screenshot | null> {
  const width = Math.min(picture.width, WIDTH_MAX);
  const forms = [
    { type: "image/png", width },
    { type: "image/jpeg", width, quality: 82 },
    { type: "image/jpeg", width, quality: 62 },
    { type: "image/jpeg", width: Math.min(width, SMALL_WIDTH), quality: 62 },
  ] as const;
  for (const { type, ...options } of forms) {
    const encoded = await picture.encode(type, options);
    const size = encoded.bytes.length;
    if (size > 0 && size <= SCREENSHOT_BYTES_MAX) return { type, ...encoded };
  }
  return null;
}
