import { expect, test } from "vitest";
import { formatMailto, parseMailto } from "./mailto";

const EMPTY = { to: [], cc: [], subject: "", text: "" };

test.each([
  ["mailto:ann@x.org", { to: ["ann@x.org"] }],
  [
    "MAILTO:ann@x.org,%22Doe%2C%20Bob%22%20%3Cbob@x.org%3E?To=c@x.org&CC=d@x.org&to=e@x.org",
    { to: ["ann@x.org", '"Doe, Bob" <bob@x.org>', "c@x.org", "e@x.org"], cc: ["d@x.org"] },
  ],
  [
    "mailto:?subject=1+1=2&body=One%0D%0ATwo%20%26%20%E0%B8%81&subject=x",
    { subject: "1+1=2", text: "One\r\nTwo & ก" },
  ],
  ["mailto:?subject=100%%20sure%E9", { subject: "100% sure%E9" }],
  ["mailto:a@x.org%0D%0ABcc:%20b@x.org?subject=a%0Ab", { to: ["a@x.org Bcc: b@x.org"], subject: "a b" }],
  [
    "mailto:a@x.org?attach=/etc/passwd&%61ttachment=/etc/passwd&bcc=b@x.org&in-reply-to=c&amp;bcc=b@x.org",
    { to: ["a@x.org"] },
  ],
])("%s fills in only what the writer sees", (url, expected) => {
  const link = { ...EMPTY, ...expected };
  expect(parseMailto(url)).toEqual(link);
  expect(parseMailto(formatMailto(link))).toEqual(link);
});

test("a link can't fill a letter with endless text, and other links write no letter", () => {
  const link = parseMailto(`mailto:${"a@x.org,".repeat(100_000)}?body=${"a".repeat(1_000_000)}`)!;
  expect([link.to.length, link.text.length]).toEqual([500, 10_000]);
  expect(parseMailto("https://x.org/?mailto:a@x.org")).toBeNull();
});
