import { isDecompressionBomb } from "../../common/decompressionBomb";

/** The largest contact photo that the address book stores. */
export const PHOTO_BYTES_MAX = 48 * 1024;
const PHOTO_CHARS_MAX = Math.ceil(PHOTO_BYTES_MAX / 3) * 4 + 64;

/** Whether a picture is of a kind and size that the address book keeps. */
export function okPhoto(text: string): boolean {
  return (
    text.length <= PHOTO_CHARS_MAX &&
    /^data:image\/(?:png|jpeg|jpg|gif|webp);base64,[A-Za-z0-9+/]+=*$/i.test(text) &&
    !isDecompressionBomb(Buffer.from(text.slice(text.indexOf(",") + 1), "base64"))
  );
}
