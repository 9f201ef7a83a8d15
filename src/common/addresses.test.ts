import { expect, test } from "vitest";
import { cleanName, normalizeEmail, safeDisplayName, uniqueEmails } from "./addresses";

test.each([
  ["Ann <mailto:Ann@X.org> x", "ann@x.org"],
  ['"a@b"@x.org', '"a@b"@x.org'],
  [`${"a".repeat(249)}@x.org`, null],
  ["a b@x.org", null],
  ["a@", null],
  ["@x.org", null],
  ["a@localhost", null],
  [null, null],
])("%s", (raw, expected) => expect(normalizeEmail(raw)).toBe(expected));

test("tidies address lists and names", () => {
  expect(uniqueEmails(["A@x.org", "nobody", "a@X.org", "b@x.org"])).toEqual(["a@x.org", "b@x.org"]);
  expect(cleanName(' "Ann  Other" ')).toBe("Ann Other");
  expect(cleanName("ANN@x.org", "ann@x.org")).toBe("");
  expect(cleanName("a".repeat(300))).toHaveLength(200);
});

test("a sender can't display another address in place of their own", () => {
  const names = {
    "service@bank.example": "",
    "\u200b'service@bank.example'": "",
    "\u2060 ": "",
    "Ann Other <ann@x.org>\u200b": "Ann Other",
    "Ann Other (ann@x.org)": "Ann Other",
    "Ann Other (@ann)": "Ann Other (@ann)",
    "ann@x.org via Docs": "ann@x.org via Docs",
    "Ann via ann@x.org": "Ann via ann@x.org",
    "Ann @ Work": "Ann @ Work",
  };
  expect(Object.keys(names).map(safeDisplayName)).toEqual(Object.values(names));
});
