import { expect, test } from "vitest";
import { shownSize, smallerSize, storedSize } from "./pictureSizes";

const size = (width: number, height: number) => ({ width, height });

test.each([
  ["logo", size(1200, 400), size(600, 200)],
  ["logo", size(80, 40), size(80, 40)],
  ["logo", size(200, 400), size(100, 200)],
  ["photo", size(4000, 3000), size(192, 192)],
  ["photo", size(60, 90), size(60, 60)],
] as const)("a %s of %j is stored at %j", (kind, natural, stored) => {
  expect(storedSize(natural, kind)).toEqual(stored);
});

test.each([
  ["logo", size(600, 200), [600, 510, 434, 369, 314, 267, 227, 193, 164]],
  ["logo", size(80, 40), [80]],
  ["logo", size(100, 200), [100, 85]],
  ["photo", size(192, 192), [192, 163, 139, 118, 100, 85]],
] as const)("a %s with too many bytes shrinks from %j to a minimum size", (kind, first, widths) => {
  const tried = [];
  for (let next = first as typeof first | null; next; next = smallerSize(next, kind) as typeof next) {
    tried.push(next.width);
  }
  expect(tried).toEqual(widths);
});

test.each([
  ["logo", size(600, 200), 180, size(180, 60)],
  ["logo", size(600, 200), 260, size(260, 87)],
  ["logo", size(600, 200), 20, size(48, 16)],
  ["logo", size(80, 40), 180, size(80, 40)],
  ["logo", size(100, 200), 180, size(50, 100)],
  ["logo", size(164, 55), 180, size(82, 28)],
  ["photo", size(192, 192), 80, size(80, 80)],
] as const)("a %s stored at %j and set to a width of %i is shown at %j", (kind, stored, wanted, shown) => {
  const { width: naturalWidth, height: naturalHeight } = stored;
  expect(shownSize({ naturalWidth, naturalHeight }, wanted, kind)).toEqual(shown);
});
