import type { SignatureImage } from "../../../../common/records/accounts";

export type PictureKind = "logo" | "photo";

export interface Size {
  width: number;
  height: number;
}

interface Limits {
  /** The largest box it is shown in. */
  sizeMax: Size;
  /** The widths offered as buttons. */
  presets: { small: number; medium: number; large: number };
  widthMin: number;
}

/** In pixels, as displayed in the mail. */
export const PICTURE_LIMITS: Record<PictureKind, Limits> = {
  logo: {
    sizeMax: { width: 300, height: 100 },
    presets: { small: 120, medium: 180, large: 260 },
    widthMin: 48,
  },
  photo: { sizeMax: { width: 96, height: 96 }, presets: { small: 64, medium: 80, large: 96 }, widthMin: 48 },
};

/** Stored pixels per displayed pixel, so that a picture is sharp on every screen. */
const SHARPNESS = 2;
const SHRINK_FACTOR = 0.85;

const toWholePixels = (length: number) => Math.max(1, Math.round(length));

/** The size to store a picture at: a logo keeps its shape, a photo becomes a square, and neither grows. */
export function storedSize(natural: Size, kind: PictureKind): Size {
  const { sizeMax } = PICTURE_LIMITS[kind];
  const widest = sizeMax.width * SHARPNESS;
  const highest = sizeMax.height * SHARPNESS;
  if (kind === "photo") {
    const side = toWholePixels(Math.min(natural.width, natural.height, widest));
    return { width: side, height: side };
  }
  const scale = Math.min(1, widest / natural.width, highest / natural.height);
  return { width: toWholePixels(natural.width * scale), height: toWholePixels(natural.height * scale) };
}

/** The next size to try when a picture has too many bytes; null if it would lose too much detail. */
export function smallerSize({ width, height }: Size, kind: PictureKind): Size | null {
  const floor = Math.round(PICTURE_LIMITS[kind].presets.small * 1.25);
  const next = { width: toWholePixels(width * SHRINK_FACTOR), height: toWholePixels(height * SHRINK_FACTOR) };
  return Math.max(next.width, next.height) < floor ? null : next;
}

/** The size at which a stored picture is displayed for a requested width. */
export function shownSize(
  stored: Pick<SignatureImage, "naturalWidth" | "naturalHeight">,
  wantedWidth: number,
  kind: PictureKind,
): Size {
  const { sizeMax, widthMin } = PICTURE_LIMITS[kind];
  const ratio = stored.naturalHeight / stored.naturalWidth;
  const sharpWidth = Math.floor(stored.naturalWidth / SHARPNESS);
  const widest = Math.min(sizeMax.width, sharpWidth >= widthMin ? sharpWidth : stored.naturalWidth);
  const width = Math.min(Math.max(wantedWidth, widthMin), widest);
  const height = Math.min(width * ratio, sizeMax.height);
  return { width: toWholePixels(height / ratio), height: toWholePixels(height) };
}
