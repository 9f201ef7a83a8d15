import { mimeTypeOfFile } from "../../../common/fileTypes";
import type { DraftAttachment } from "../../../common/records/drafts";
import {
  type DrawnType,
  decodePicture,
  drawPicture,
  hasAlpha,
  SHRINK_MAX_EDGE,
  shrinkDimensions,
} from "../files/drawing";

const SMALL_ENOUGH = 300 * 1024;
/** A copy larger than this share of the original isn't worth the loss of quality. */
const KEEP_UP_TO = 0.9;

const SHRINKABLE = ["image/jpeg", "image/png", "image/webp"];

const shrinkableType = (mimeType: string, filename: string) =>
  [mimeType.toLowerCase().replace("image/jpg", "image/jpeg"), mimeTypeOfFile(filename)].find((type) =>
    SHRINKABLE.includes(type),
  );

/** The attached pictures that could be made smaller. */
export const shrinkCandidates = (attachments: readonly DraftAttachment[]) =>
  attachments.filter(
    ({ isInline, path, mimeType, filename }) => !isInline && path && shrinkableType(mimeType, filename),
  );

function shrunkFilename(filename: string, type: DrawnType): string {
  const dot = filename.lastIndexOf(".");
  const stem = dot > 0 ? filename.slice(0, dot) : filename;
  return `${stem || "picture"}.${type === "image/png" ? "png" : "jpg"}`;
}

async function shrink(attachment: DraftAttachment): Promise<{ file: DraftAttachment; saved: number } | null> {
  const { path, filename, mimeType } = attachment;
  const bytes = await mail.compose.readImage(path!);
  if (!bytes) throw new Error("The picture cannot be read");
  const type = shrinkableType(mimeType, filename)!;
  const bitmap = await decodePicture(new Blob([new Uint8Array(bytes)], { type }));
  if (!bitmap) throw new Error("The picture cannot be drawn");
  try {
    const { width, height } = bitmap;
    if (Math.max(width, height) <= SHRINK_MAX_EDGE && bytes.length <= SMALL_ENOUGH) return null;
    const drawnAs = type === "image/png" && hasAlpha(bitmap) ? "image/png" : "image/jpeg";
    const smaller = await drawPicture(bitmap, shrinkDimensions(width, height), drawnAs);
    if (smaller.size === 0 || smaller.size > bytes.length * KEEP_UP_TO) return null;
    const content = new Uint8Array(await smaller.arrayBuffer());
    const savedFile = await mail.compose.saveImage(shrunkFilename(filename, drawnAs), drawnAs, content);
    const { filename: name, mimeType: newType, path: newPath, size } = savedFile;
    const file = { ...attachment, filename: name, mimeType: newType, path: newPath, size };
    return { file, saved: bytes.length - content.length };
  } finally {
    bitmap.close();
  }
}

interface ShrinkResult {
  /** The new files, by the path of the old one. */
  smaller: Map<string, DraftAttachment>;
  /** Bytes. */
  saved: number;
  failed: number;
}

/** Two pictures at a time: while the browser draws one, the other is read or stored. More would need much memory. */
const AT_A_TIME = 2;

/** Makes copies of the attached pictures, except for those that can't be made smaller. */
export async function shrinkPictures(attachments: readonly DraftAttachment[]): Promise<ShrinkResult> {
  const result: ShrinkResult = { smaller: new Map(), saved: 0, failed: 0 };
  const pictures = shrinkCandidates(attachments).values();
  const shrinkNext = async () => {
    // Each call takes the next picture that is left.
    for (const picture of pictures) {
      try {
        const shrunk = await shrink(picture);
        if (!shrunk) continue;
        result.smaller.set(picture.path!, shrunk.file);
        result.saved += shrunk.saved;
      } catch {
        result.failed++;
      }
    }
  };
  await Promise.all(Array.from({ length: AT_A_TIME }, shrinkNext));
  return result;
}
