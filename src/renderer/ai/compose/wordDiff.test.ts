import { expect, test } from "vitest";
import { wordDiff } from "./wordDiff";

const SIGN = { same: "=", del: "-", ins: "+" };
const diff = (before: string, after: string) =>
  wordDiff(before, after).map(({ kind, text }) => SIGN[kind] + text);

test.each([
  ["", "", []],
  ["a b", "a b", ["=a b"]],
  ["", "a b", ["+a b"]],
  ["a b", "", ["-a b"]],
  ["Dear Bob", "Dear Robert", ["=Dear ", "-Bob", "+Robert"]],
  ["a b", "a  b", ["=a", "- ", "+  ", "=b"]],
  ["a\nB", "a\nb", ["=a\n", "-B", "+b"]],
])("%j to %j", (before, after, spans) => expect(diff(before, after)).toEqual(spans));

test("long texts are compared only up to a size limit", () => {
  const words = (count: number) => "a ".repeat(count / 2);
  expect(diff(words(632), words(632))).toHaveLength(1);
  expect(diff(`${words(632)}a`, `${words(632)}a`)).toHaveLength(2);
});
