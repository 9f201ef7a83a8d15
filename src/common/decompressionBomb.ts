/** Few cameras produce more pixels. Decoding blocks the window, for about a second per 100 million. */
const PIXELS_MAX = 110_000_000;
/** This many pixels decode almost instantly, whatever the file's size. */
const INSTANT_PIXELS_MAX = 20_000_000;
/**
 * The most pixels for each byte of the file. Plans and scans come close to this; a file made to block the window has
 * thousands.
 */
const PIXELS_PER_BYTE_MAX = 200;
/** The same for all pictures of a mail together. Even albums of strongly compressed photos or slides have fewer. */
const ALBUM_PIXELS_PER_BYTE_MAX = 60;

/** Whether a picture is far larger than its file size suggests: a few kilobytes can expand to gigabytes. */
export const isDecompressionBomb = (file: Uint8Array): boolean =>
  isTooLargeFor(countPixels(file) ?? 0, file.length);

/** The same for a picture of which only the pixels and the file size are known. */
export const isTooLargeFor = (pixels: number, bytes: number): boolean =>
  pixels > Math.min(PIXELS_MAX, INSTANT_PIXELS_MAX + PIXELS_PER_BYTE_MAX * bytes);

/** The same for all pictures of a mail together. */
export const areTooLargeFor = (pixels: number, bytes: number): boolean =>
  pixels > PIXELS_MAX + ALBUM_PIXELS_PER_BYTE_MAX * bytes;

/**
 * The number of pixels that a file's header gives; 0 for an unknown format. Null if the file, or the part of it that is
 * given, ends before that.
 */
export function countPixels(file: Uint8Array, { isWhole = true } = {}): number | null {
  const view = new DataView(file.buffer, file.byteOffset, file.byteLength);
  try {
    return !isWhole && view.getUint32(4) === FTYP ? null : pixelsIn(view);
  } catch {
    return null;
  }
}

function pixelsIn(file: DataView): number {
  switch (file.getUint32(0)) {
    case 0x89504e47: // PNG
      return file.getUint32(16) * file.getUint32(20);
    case 0x47494638: // GIF
      return countGifPixels(file);
    case 0x52494646: // WebP
      return countWebpPixels(file);
  }
  if (file.getUint16(0) === 0xffd8) return countJpegPixels(file);
  if (file.getUint16(0) === 0x424d) return countBmpPixels(file);
  return file.getUint32(4) === FTYP ? countAvifPixels(file) : 0;
}

/** Browsers enlarge the picture to fit its first frame, whatever size the header gives. */
function countGifPixels(file: DataView): number {
  const side = (at: number) => file.getUint16(at, true);
  const colours = (flags: number) => (flags & 0x80 ? 3 * 2 ** ((flags & 7) + 1) : 0);
  let at = 13 + colours(file.getUint8(10));
  // Skip the extensions: a kind, then blocks that begin with their length. An empty block is the last.
  while (file.getUint8(at) === 0x21) {
    for (at += 2; file.getUint8(at) > 0; at += 1 + file.getUint8(at));
    at++;
  }
  const isFrame = file.getUint8(at) === 0x2c;
  const [width, height] = isFrame ? [side(at + 1) + side(at + 5), side(at + 3) + side(at + 7)] : [0, 0];
  return Math.max(side(6), width) * Math.max(side(8), height);
}

function countWebpPixels(file: DataView): number {
  const sides = (bits: number, shift: number) => [bits & 0x3fff, (bits >>> shift) & 0x3fff] as const;
  const kind = file.getUint8(15);
  if (kind === 0x58)
    return ((file.getUint32(24, true) & 0xffffff) + 1) * ((file.getUint32(26, true) >>> 8) + 1);
  const [width, height] =
    kind === 0x4c ? sides(file.getUint32(21, true), 14) : sides(file.getUint32(26, true), 16);
  return width * height;
}

/** The dimensions are in the first start-of-frame segment, after the camera's metadata. */
function countJpegPixels(file: DataView): number {
  for (let at = 2; ; ) {
    // Browsers skip whatever stands between two segments, and any number of 0xff before a segment's kind.
    while (file.getUint8(at) !== 0xff) at++;
    while (file.getUint8(at) === 0xff) at++;
    const kind = file.getUint8(at++);
    const isPicture = kind >= 0xc0 && kind <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(kind);
    if (isPicture) return file.getUint16(at + 3) * file.getUint16(at + 5);
    const hasContent = kind > 0x01 && !(kind >= 0xd0 && kind <= 0xd9);
    if (hasContent) at += file.getUint16(at);
  }
}

function countBmpPixels(file: DataView): number {
  const isOldHeader = file.getUint32(14, true) === 12;
  if (isOldHeader) return file.getUint16(18, true) * file.getUint16(20, true);
  return Math.abs(file.getInt32(18, true) * file.getInt32(22, true));
}

const FTYP = 0x66747970;
const ISPE = 0x69737065;
const TKHD = 0x746b6864;

/** The largest of the pictures in the file. Their dimensions come before the data. */
function countAvifPixels(file: DataView): number {
  let largest = 0;
  for (let at = 8; at + 4 <= file.byteLength; at++) {
    const box = file.getUint32(at);
    // A still picture gives its dimensions in pixels, an animation in 65,536ths of them.
    if (box === ISPE) largest = Math.max(largest, file.getUint32(at + 8) * file.getUint32(at + 12));
    if (box === TKHD) {
      const sides = at + (file.getUint8(at + 4) === 0 ? 80 : 92);
      largest = Math.max(largest, file.getUint16(sides) * file.getUint16(sides + 4));
    }
  }
  return largest;
}
