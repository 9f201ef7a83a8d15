import { expect, it } from "vitest";
import { canOpenLink, isMisleadingLink, linkTextForWarning, urlForWarning } from "./links";
import { isRemoteUrl, withoutRemoteCssPictures } from "./pictures";

it("finds remote pictures in styles however they are written", () => {
  const cases: [string, number, string?][] = [
    ["background: url(https://t.example/a.gif) red", 1, "background: url() red"],
    ["background: url( 'HTTP://t.example/a.gif' )", 1, "background: url()"],
    ["background: url(//t.example/a.gif)", 1, "background: url()"],
    ["background: url('https://t.example/a(1).gif')", 1, "background: url()"],
    ["background: url(data:image/gif;base64,AAAA)", 0],
    ["background: url(cid:logo)", 0],
    ["background: u\\72l(https://t.example/a.gif)", 1],
    ["background: image-set('https://t.example/a.gif' 1x)", 1],
    ["@import url(https://fonts.example/css); p { color: red }", 0, " p { color: red }"],
    ["@font-face { src: url(https://fonts.example/a.woff2) } p { color: red }", 0, " p { color: red }"],
  ];
  for (const [css, count, left = css] of cases) {
    expect([css, withoutRemoteCssPictures(css)]).toEqual([css, { css: left, count }]);
  }
});

it.each([
  ["https://t.example/a.gif", true],
  ["HTTPS:t.example/a.gif", true],
  ["http:/\\t.example/a.gif", true],
  ["/\\t.example/a.gif", true],
  ["\\\\t.example\\a.gif", true],
  ["\u0001 ht\ttp\ns://t.example/a.gif", true],
  ["/\n/t.example/a.gif", true],
  ["data:image/gif;base64,//AA", false],
  ["cid:logo@x", false],
  ["blob:https://page.example/1", false],
])("the picture %j comes from the network: %s", (address, expected) => {
  expect(isRemoteUrl(address)).toBe(expected);
});

it.each(["url(", "url( ", "image-set('", "@font-face{", "/* "])(
  "is not held up by styles that never end: %s",
  (piece) => {
    const start = performance.now();
    withoutRemoteCssPictures(piece.repeat(100_000));
    expect(performance.now() - start).toBeLessThan(20_000);
  },
);

it("detects links that show one site and open another", () => {
  const cases: [string, string, boolean][] = [
    ["https://bank.example/login", "https://evil.example/login", true],
    ["\u200b\u00adhttps://bank.exa\u2060mple", "https://evil.example", true],
    ["HTTPS://www.bank.example", "http://bank.example/x?y=1&z=2", false],
    ["https://bank.example and more words", "https://evil.example", true],
    ["Your bank", "https://evil.example", false],
    ["https://bank.example", "not an address", false],
  ];
  for (const [text, href, expected] of cases) {
    expect([text, href, isMisleadingLink(text, href)]).toEqual([text, href, expected]);
  }
  expect(
    ["HTTP://a.example", "https://a.example", "file:///etc", "javascript:1", "#top"].map(canOpenLink),
  ).toEqual([true, true, false, false, false]);
});

it("keeps a mail from choosing the wording of a link warning", () => {
  expect(linkTextForWarning("https://bank.example/a\n\nand it goes there")).toBe("https://bank.example/a");
  const cases = [
    ["https://bank.example&id=1@evil.example/a", "https://evil.example/a"],
    ["https://bank.example\n@evil.example/a", "https://evil.example/a"],
    ["https://b\u0430nk.example/", "https://xn--bnk-6cd.example/"],
  ];
  for (const [href = "", real] of cases) expect([href, urlForWarning(href)]).toEqual([href, real]);
});
