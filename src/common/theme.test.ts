import { expect, test } from "vitest";
import { resolveTheme, supportsNativeMaterial } from "./theme";

test.each([
  ["glassy-white", {}, "light glassy-white solid 0"],
  ["dark", { glass: true, nativeMaterialSupported: true, transparency: 55.4 }, "dark glassy-ash native 0.55"],
  [
    "dark",
    { glass: true, nativeMaterialSupported: true, reduceTransparency: true },
    "dark glassy-ash solid 0",
  ],
  ["blue", { systemDark: true }, "system dark off 0"],
])("%s with %j", (mode, environment, expected) => {
  const theme = resolveTheme(mode, environment);
  expect(`${theme.mode} ${theme.palette} ${theme.glass} ${theme.transparency}`).toBe(expected);
});

test("classes follow palette, scheme and glass", () => {
  expect(resolveTheme("dark", { glass: true }).classes).toEqual(["palette-glassy-ash", "dark", "glass"]);
});

test.each([
  ["win32", "10.0.22000", false],
  ["win32", "10.0.22621", true],
  ["linux", "6.0.99999", false],
])("%s %s", (platform, release, expected) => {
  expect(supportsNativeMaterial(platform, release)).toBe(expected);
});
