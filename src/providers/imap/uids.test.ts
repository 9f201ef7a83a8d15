import { expect, it } from "vitest";
import { uidSets } from "./uids";

it("writes UIDs as ranges, in commands short enough for any server", () => {
  expect(uidSets([5, 1, 2, 3, 9])).toEqual(["1:3,5,9"]);
  expect(uidSets([2, 4, 9], [2, 4, 6, 9])).toEqual(["2:4,9"]);
  expect(uidSets([])).toEqual([]);
  const scattered = Array.from({ length: 20_000 }, (_, n) => 1_000_000 + 2 * n);
  const sets = uidSets(scattered);
  expect(Math.max(...sets.map((set) => set.length))).toBeLessThan(8000);
  expect(sets.join(",").split(",").map(Number)).toEqual(scattered);
  expect(uidSets(scattered, scattered)).toEqual(["1000000:1039998"]);
});
