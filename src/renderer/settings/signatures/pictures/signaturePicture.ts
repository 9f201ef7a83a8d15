import type { SignatureImage } from "../../../../common/records/accounts";
import { blobToDataUrl, dataUrlToBlob } from "../../../compose/files/dataUrl";
import { decodePicture, encodePicture } from "../../../compose/files/drawing";
import { INLINE_TYPES } from "../../../compose/files/inlineImage";
import { t } from "../../../i18n/t";
import { useStore } from "../../../store/store";
import {
  PICTURE_LIMITS,
  type PictureKind,
  type Size,
  shownSize,
  smallerSize,
  storedSize,
} from "./pictureSizes";

/** Kept small because the picture is sent with every mail. */
const TARGET_BYTES = 50 * 1024;
const INPUT_BYTES_MAX = 15 * 1024 * 1024;
const JPEG_QUALITIES = [0.92, 0.85, 0.75];
const PLATE_MARGIN = 0.08;

/** A picture can't be used. The reason matches a catalogue key. */
class PictureRefused extends Error {
  constructor(readonly why: "notImage" | "tooBig" | "unreadable") {
    super(why);
  }
}

export function showPictureError(error: unknown): void {
  const why = error instanceof PictureRefused ? error.why : "unreadable";
  useStore.getState().showToast(t(`sigb.err.${why}`));
}

/** Lets the user choose a picture; null when they chose none. */
export async function pickPicture(): Promise<{ dataUrl: string; filename: string } | null> {
  const picked = await mail.compose.pickImage();
  if (!picked || "dataUrl" in picked) return picked;
  throw new PictureRefused(picked.error === "too-big" ? "tooBig" : "notImage");
}

interface PictureOptions {
  alt: string;
  /** Width in the mail; by default the medium one. */
  width?: number;
  /** Logos only: adds a white background, so that dark artwork shows on dark backgrounds. */
  plate?: boolean;
}

export interface MadePicture {
  image: SignatureImage;
  bytes: number;
}

/** Turns any picture into a small, sharp one for a signature: at most 50 KB if possible, and round if a photo. */
export async function makeSignaturePicture(
  source: string,
  kind: PictureKind,
  { alt, width = PICTURE_LIMITS[kind].presets.medium, plate = false }: PictureOptions,
): Promise<MadePicture> {
  const file = dataUrlToBlob(source);
  if (!file || !INLINE_TYPES.includes(file.type.toLowerCase())) throw new PictureRefused("notImage");
  if (file.size > INPUT_BYTES_MAX) throw new PictureRefused("tooBig");
  const picture = await decodePicture(file);
  if (!picture) throw new PictureRefused("unreadable");
  try {
    const { best, size, isDark } = await compressPicture(picture, kind, plate);
    const stored = { naturalWidth: size.width, naturalHeight: size.height };
    const image = { dataUrl: await blobToDataUrl(best), alt, ...stored, ...shownSize(stored, width, kind) };
    const plateFields = kind === "logo" ? { plate, darkOnTransparent: isDark } : {};
    return { image: { ...image, ...plateFields }, bytes: best.size };
  } finally {
    picture.close();
  }
}

/** The largest version within the byte limit, or else the one with the fewest bytes. */
async function compressPicture(picture: ImageBitmap, kind: PictureKind, plate: boolean) {
  let size: Size = storedSize(picture, kind);
  let drawn = drawPicture(picture, kind, size, plate);
  const { hasAlpha, isDark } = inspectPixels(drawn);
  const qualities = kind === "logo" && (plate || !hasAlpha) ? JPEG_QUALITIES : [];
  let smallest: { best: Blob; size: Size; isDark: boolean } | null = null;
  while (true) {
    for (const quality of [null, ...qualities]) {
      // JPEG has no transparency: without this, see-through corners would turn black.
      if (quality !== null) fillBackground(drawn, "destination-over");
      const blob = await (quality === null
        ? encodePicture(drawn, "image/png")
        : encodePicture(drawn, "image/jpeg", quality));
      if (!smallest || blob.size < smallest.best.size) smallest = { best: blob, size, isDark };
      if (blob.size <= TARGET_BYTES) return { best: blob, size, isDark };
    }
    const next = smallerSize(size, kind);
    if (!next) return smallest!;
    size = next;
    drawn = drawPicture(picture, kind, size, plate);
  }
}

function drawPicture(
  picture: ImageBitmap,
  kind: PictureKind,
  { width, height }: Size,
  plate: boolean,
): HTMLCanvasElement {
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  const context = canvas.getContext("2d", { willReadFrequently: true })!;
  context.imageSmoothingQuality = "high";
  if (kind === "photo") {
    const side = Math.min(picture.width, picture.height);
    const [left, top] = [(picture.width - side) / 2, (picture.height - side) / 2];
    context.arc(width / 2, height / 2, width / 2, 0, 2 * Math.PI);
    context.clip();
    context.drawImage(picture, left, top, side, side, 0, 0, width, height);
    return canvas;
  }
  const margin = plate ? Math.round(PLATE_MARGIN * Math.min(width, height)) : 0;
  if (plate) fillBackground(canvas);
  context.drawImage(picture, margin, margin, width - 2 * margin, height - 2 * margin);
  return canvas;
}

/** Fills the canvas with white. "destination-over" puts it behind what is drawn already. */
function fillBackground(
  canvas: HTMLCanvasElement,
  operation: GlobalCompositeOperation = "source-over",
): void {
  const context = canvas.getContext("2d")!;
  context.globalCompositeOperation = operation;
  context.fillStyle = "#ffffff";
  context.fillRect(0, 0, canvas.width, canvas.height);
}

/** Checks whether a picture has transparent parts, and whether its artwork is dark. */
function inspectPixels(canvas: HTMLCanvasElement): { hasAlpha: boolean; isDark: boolean } {
  const { data } = canvas.getContext("2d")!.getImageData(0, 0, canvas.width, canvas.height);
  let clear = 0;
  let solid = 0;
  let light = 0;
  // Sampling every fourth pixel is enough.
  for (let at = 0; at < data.length; at += 16) {
    const alpha = data[at + 3]!;
    if (alpha < 250) clear++;
    if (alpha <= 128) continue;
    solid++;
    light += (0.2126 * data[at]! + 0.7152 * data[at + 1]! + 0.0722 * data[at + 2]!) / 255;
  }
  const hasAlpha = clear / Math.ceil(data.length / 16) > 0.01;
  return { hasAlpha, isDark: hasAlpha && solid > 0 && light / solid < 0.35 };
}
