import { expect, test } from "vitest";
import { avatarFill, avatarGrid, avatarHash, pickTwoColours } from "./hash";
import { avatarColor, initials } from "./initials";
import { avatarBadgeSvg, avatarSvg } from "./pictures";

test("an address always gets the same numbers", () => {
  expect(avatarHash("abc")).toBe(2633718225);
  expect(avatarFill(" ABC ")).toBe("#3C9D63");
  expect(avatarGrid("abc", 5, 5, 23).map((row) => row.map((on) => (on ? "#" : ".")).join(""))).toEqual([
    "##.##",
    "#...#",
    ".###.",
    ".#.#.",
    ".....",
  ]);
});

test("the two colours of a pair always differ", () => {
  const keys = Array.from({ length: 500 }, (_, n) => `person${n}@example.com`);
  expect(keys.some((key) => new Set(pickTwoColours(key, 31)).size < 2)).toBe(false);
});

test("the address determines the monogram", () => {
  const svg = avatarSvg("monogram", { email: "abc", initials: "<&", dark: true })!;
  expect(svg).toContain("L93.3 25");
  expect(svg).toContain("Segoe UI Rounded");
  expect(svg).toContain("#B4532A");
  expect(svg).toContain(">&lt;&amp;</text>");
  expect(svg).toContain("#1C1928");
});

test("pictures contain no NaN, undefined or null", () => {
  for (let n = 0; n < 300; n++) {
    const input = { email: `person${n}@example.com`, initials: "P", dark: n % 2 === 0 };
    const drawn = [avatarSvg("creature", input), avatarSvg("pattern", input), avatarBadgeSvg(input.email)];
    expect(drawn.join("")).not.toMatch(/NaN|undefined|null/);
  }
});

test.each([
  [null, "?"],
  [{ name: "Anna-Lena Meyer", email: "" }, "AL"],
  [{ name: "", email: "mali.srisuk@example.com" }, "MS"],
  [{ name: "สมชาย", email: "" }, "ส"],
  [{ name: "---", email: "" }, "?"],
])("initials of %j", (address, letters) => expect(initials(address)).toBe(letters));

test.each([
  ["", "#6C4BD8"],
  ["a", "#3C9D63"],
  ["b", "#E0892F"],
])("the colour of '%s'", (seed, color) => expect(avatarColor(seed)).toBe(color));
