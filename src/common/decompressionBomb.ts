/** Few cameras produce more pixels. Decoding blocks the window, for about a second per 100 million. */
const PIXELS_MAX = 110_000_000;
/** This many pixels decode almost instantly, whatever the file's size. */
const INSTANT_PIXELS_MAX = 20_000_000;
/**
 * The most pixels for each byte of the file. Plans and scans come close to this; a file made to block the window has
 * thousands.
 */
const PIXELS_PER_BYTE_MAX = 200;

/** Whether a picture is far larger than its file size suggests: a few kilobytes can expand to gigabytes. */
export function isDecompressionBomb(file: Uint8Array): boolean {
  try {
    const pixels = countPixels(new DataView(file.buffer, file.byteOffset, file.byteLength));
    return pixels > Math.min(PIXELS_MAX, INSTANT_PIXELS_MAX + PIXELS_PER_BYTE_MAX * file.length);
  } catch {
    // The file ends before it gives its dimensions.
    return false;
  }
}

/** The number of pixels according to the file's header; 0 for an unknown format. */
function countPixels(file: DataView): number {
  switch (file.getUint32(0)) {
    case 0x89504e47: // PNG
      return file.getUint32(16) * file.getUint32(20);
    case 0x47494638: // GIF
      return file.getUint16(6, true) * file.getUint16(8, true);
    case 0x52494646: // WebP
      return countWebpPixels(file);
  }
  if (file.getUint16(0) === 0xffd8) return countJpegPixels(file);
  if (file.getUint16(0) === 0x424d) return file.getInt32(18, true) * Math.abs(file.getInt32(22, true)); // BMP
  return 0;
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
  for (let at = 2; file.getUint8(at) === 0xff; at += 2 + file.getUint16(at + 2)) {
    const kind = file.getUint8(at + 1);
    const isPicture = kind >= 0xc0 && kind <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(kind);
    if (isPicture) return file.getUint16(at + 5) * file.getUint16(at + 7);
  }
  return 0;
}
