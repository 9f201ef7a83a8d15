import { describe, expect, it } from "vitest";
import { contrast, darkenBackground, needsPlate, parseColor, readableOn, toCss, toHsl } from "./colours";

const PAGE = parseColor("#161d26")!;

it("reads the colours that mail uses, and no others", () => {
  const cases: [string, string | null][] = [
    ["#abc", "rgb(170, 187, 204)"],
    ["#12345", null],
    ["#1234567", null],
    ["#ffffff80", `rgba(255, 255, 255, ${128 / 255})`],
    ["rgb(10 20 30 / 50%)", "rgba(10, 20, 30, 0.5)"],
    ["RGBA(1, 2, 3)", "rgb(1, 2, 3)"],
    [" White ", "rgb(255, 255, 255)"],
    ["transparent", "rgba(0, 0, 0, 0)"],
    ["hsl(120, 50%, 50%)", null],
    ["constructor", null],
    ["", null],
  ];
  for (const [text, expected] of cases) {
    const colour = parseColor(text);
    expect([text, colour && toCss(colour)]).toEqual([text, expected]);
  }
});

describe("on a dark page", () => {
  it("makes text readable and leaves readable text alone", () => {
    expect(toCss(readableOn(parseColor("black")!, PAGE)!)).toBe("rgb(255, 255, 255)");
    expect(readableOn(parseColor("white")!, PAGE)).toBeNull();
    for (const text of ["#555", "#1e66a8", "#800000", "rgba(255, 255, 255, 0.2)"]) {
      expect(contrast(readableOn(parseColor(text)!, PAGE)!, PAGE)).toBeGreaterThanOrEqual(4.5);
    }
  });

  it("darkens bright backgrounds and keeps their hue", () => {
    expect(darkenBackground(parseColor("#fafafa")!, PAGE)).toEqual(PAGE);
    const yellow = toHsl(darkenBackground(parseColor("#fff3c4")!, PAGE));
    expect(yellow.h).toBeCloseTo(48, -1);
    expect(yellow.s).toBeCloseTo(0.55, 1);
    expect(yellow.l).toBeCloseTo(0.14, 1);
  });

  it("gives a plate to dark transparent artwork only", () => {
    const logo = [0, 0, 0, 255, 0, 0, 0, 0];
    expect(needsPlate(logo)).toBe(true);
    expect(needsPlate([0, 0, 0, 255, 9, 9, 9, 255])).toBe(false);
    expect(needsPlate([255, 255, 255, 255, 0, 0, 0, 0])).toBe(false);
    expect(needsPlate([0, 0, 0, 0])).toBe(false);
    expect(needsPlate([])).toBe(false);
  });
});
