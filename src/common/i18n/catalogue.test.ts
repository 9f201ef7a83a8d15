import { expect, test } from "vitest";
import { ENGLISH, type MessageKey } from "./english";
import { THAI } from "./thai";
import { translate } from "./translate";

const placeholders = (text: string) => [...new Set(text.match(/\{\w+\}/g))].sort();

test("Thai has all but three of the texts", () => {
  const missing = Object.keys(ENGLISH).filter((key) => !(key in THAI));
  expect(missing.sort()).toEqual(["editor.font.sans", "editor.font.serif", "editor.size.px"]);
  expect(Object.keys(THAI).filter((key) => !(key in ENGLISH))).toEqual([]);
});

test("a translation has the placeholders of its original", () => {
  const different = (Object.entries(THAI) as [MessageKey, string][]).filter(
    ([key, text]) => placeholders(text).join() !== placeholders(ENGLISH[key]).join(),
  );
  expect(different).toEqual([]);
});

test.each([
  ["a value of nought counts", translate("en", "tabs.unread", { n: 0 }), "0 unread"],
  ["a missing value leaves the placeholder", translate("en", "tabs.unread", { n: null }), "{n} unread"],
  [
    "inserted text is not filled",
    translate("en", "ai.footnote", { provider: "{model}", model: "M" }),
    "Written by {model} · M",
  ],
  ["Thai falls back to English", translate("th", "editor.size.px", { n: 14 }), "14 px"],
  ["an unknown key shows itself", translate("th", "no.such.key" as MessageKey), "no.such.key"],
])("%s", (_, text, expected) => expect(text).toBe(expected));
