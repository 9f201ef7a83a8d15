import { expect, test } from "vitest";
import { areTooLargeFor, isDecompressionBomb } from "./decompressionBomb";

const bytes = (hex: string, size = 100) =>
  Buffer.concat([Buffer.from(hex.replace(/\s/g, ""), "hex"), Buffer.alloc(size)]);

test.each([
  ["PNG", "89504e470d0a1a0a 0000000d49484452 00004e20 00004e20"],
  ["GIF", "474946383961 ffff ffff"],
  [
    "GIF whose first frame is larger",
    "474946383961 0100 0100 80 0000 000000ffffff 21f90400000000 00 2c 0000 0000 ffff ffff",
  ],
  ["BMP with an old header", "424d 00000000 00000000 00000000 0c000000 ffff ffff"],
  ["JPEG with padding", "ffd8 ffffffe0 0004 0000 0000 ffffc0 0011 08 fff0 fff0"],
  ["AVIF", "0000001c 66747970 61766966 00000000 00000014 69737065 00000000 00004000 00004000"],
  ["BMP", "424d 00000000 00000000 00000000 28000000 204e0000 e0b1ffff"],
  ["WebP with parts", "52494646 00000000 57454250 56503858 0a000000 00000000 fe3f00 fe3f00"],
  ["WebP without loss", "52494646 00000000 57454250 5650384c 00000000 2f fe bf ff 0f"],
  ["WebP", "52494646 00000000 57454250 56503820 00000000 000000 9d012a ff3f ff3f"],
  ["JPEG", "ffd8 ffe0 0004 0000 ffc2 0011 08 fff0 fff0"],
])("a small %s can't be a giant picture", (_, head) => {
  expect(isDecompressionBomb(bytes(head))).toBe(true);
});

test("photos, scans and files that aren't pictures don't count as giant", () => {
  // 12,000 by 9,000 pixels in 10 MB, 9,933 by 7,016 in 400 KB, and an icon.
  const png = (sides: string, size?: number) => bytes(`89504e470d0a1a0a 0000000d49484452 ${sides}`, size);
  const files = [
    png("00002ee0 00002328", 10_000_000),
    png("000026cd 00001b68", 400_000),
    png("00000010 00000010"),
    bytes("ffd8 ffe0"),
    Buffer.from("%PDF-1.7"),
    Buffer.alloc(0),
  ];
  expect(files.map(isDecompressionBomb)).toEqual(files.map(() => false));
});

test("a mail can hold an album, but not many large pictures in small files", () => {
  expect(areTooLargeFor(30 * 12_000_000, 30 * 200_000)).toBe(false);
  expect(areTooLargeFor(60 * 19_000_000, 60 * 90_000)).toBe(true);
});
