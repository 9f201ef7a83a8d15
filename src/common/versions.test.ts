import { expect, test } from "vitest";
import { compareVersions } from "./versions";

test.each([
  ["1.2.3", "v1.2.3+7", 0],
  ["1.2.10", "1.2.9", 1],
  ["1.2.3-beta.2", "1.2.3-beta.10", -1],
  ["1.2.3-beta.10", "1.2.3", -1],
  ["1.2.3-1", "1.2.3-alpha", -1],
  ["1.2.3-beta", "1.2.3-beta.1", -1],
  ["1.2", "1.2.0", null],
  ["1.2.3", "latest", null],
])("%s compared with %s", (a, b, expected) => {
  const sign = (result: number | null) => (result === null ? null : Math.sign(result));
  expect(sign(compareVersions(a, b))).toBe(expected);
  expect(sign(compareVersions(b, a))).toBe(expected === null ? null : 0 - expected);
});
