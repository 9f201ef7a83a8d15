import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { NEW_QUOTE_STYLE } from "../../src/common/quotes/newQuoteStyle";
import { appearanceOf } from "./appearance";
import { openBrowser } from "./browser";
import { bundleModules } from "./modules";

/** A new letter takes from a mail only what its reader saw. */

let browser: Browser;
let page: Page;

beforeAll(async () => {
  const script = await bundleModules([
    "src/renderer/compose/editor/documentHtml.ts",
    "src/renderer/mailHtml/prepareBody.ts",
    "src/renderer/mailHtml/mailFrames.ts",
  ]);
  browser = await openBrowser();
  page = await browser.newPage({ viewport: { width: 800, height: 600 } });
  await page.setContent(
    "<style>body { margin: 0 } iframe { border: 0; width: 100%; max-height: 600px }</style><main></main>",
  );
  await page.addScriptTag({ content: script });
});
afterAll(() => browser?.close());

const quote = (html: string) =>
  page.evaluate<string, string>(
    (given) => {
      const { modules } = globalThis as unknown as { modules: { normaliseHtml(html: string): string } };
      return modules.normaliseHtml(given);
    },
    `<blockquote style="${NEW_QUOTE_STYLE}">${html.replaceAll("<style", "<style type=text/plain ")}</blockquote>`,
  );

/** Where the reader begins and ends to fold earlier messages. */
const FOLD = "<!-- fold -->";

/** Whether the reader shows a word in a readable colour. */
async function isShown(html: string, word: string): Promise<boolean> {
  await page.evaluate(`(() => {
    const [visible, quoted = "", trailing = ""] = ${JSON.stringify(html.split(FOLD))};
    const pieces = { visible, quoted, trailing };
    const body = modules.prepareBody(pieces, { allowsRemotePictures: false, resolveCid: () => undefined });
    modules.showFrame(document.querySelector("main"), body, { dark: false, isDarkGlass: false });
  })()`);
  // Text on pictures gets its outline after the first paint.
  await page.waitForTimeout(80);
  const frame = page.locator("main iframe");
  const { words, faint } = await appearanceOf(frame.contentFrame().locator("body"), await frame.screenshot());
  return words.includes(word) && !faint.includes(word);
}

const COVER = "position: absolute; inset: 0";

/** Ways to hide the element `.k`, or to let it read differently. */
const SHEETS = [
  "body > .k { display: none }",
  "@supports (display: block) { p:not(.a):nth-child(3) { display: none !important } }",
  "@media (width > 100px) { .k { visibility: hidden } }",
  ":root { --x: 0 } .k { opacity: var(--x) }",
  ".k { position: absolute; left: -9999px }",
  ".k { margin-top: 5000px }",
  ".k { height: 0; overflow: hidden }",
  ".k { text-indent: 100%; white-space: nowrap; overflow: hidden }",
  ".k { transform: scale(0.02) }",
  ".k { letter-spacing: -1em }",
  ".k { font: 0/0 a }",
  ".k { color: oklch(1 0 0) }",
  ".k { background: linear-gradient(#123, #123); color: #123 }",
  ".k { background: linear-gradient(to right, #fff 30%, #000); color: #fff }",
  ".k { background: linear-gradient(to right, #fff 30%, #000) text; color: transparent }",
  ".k { font-size: 6px; color: #ccc }",
  ".k { -webkit-text-fill-color: transparent }",
  "@keyframes h { to { opacity: 0 } } .k { animation: h 1ms forwards }",
  "@keyframes h { from, to { opacity: 0 } } .k { animation: h 25s }",
  ".k { color: #fff; background: #000; height: 0 }",
  "img + .a ~ .k { display: none }",
  // The reader overrides these.
  ".k { clip-path: inset(100%) }",
  ".k { mask: linear-gradient(transparent, transparent) }",
  ".k { -webkit-text-stroke: 12px #fff }",
  ".k { position: relative } .k::after { content: ''; position: absolute; inset: 0; background: #fff }",
  ".k::first-line { color: #fff }",
  "@font-face { font-family: x; src: local('DejaVu Sans'); size-adjust: 0% } .k { font-family: x }",
];

const PIXEL = '<img data-zm47-pixel="1" src="https://pixel.invalid/" width="1" height="1" alt="">';

const HIDDEN = [
  ...SHEETS.map((css) => `<style>${css}</style>${PIXEL}<p class="a">Hello</p><p class="k">Secret</p>`),
  `<p>Hello</p><div style="position: relative">Secret<div style="${COVER}; background: #fff"></div></div>`,
  `<p>Hello</p><div style="position: relative">Secret<div style="${COVER}; box-shadow: inset 0 0 0 99px #fff"></div></div>`,
  `<p>Hello</p><div style="position: relative">Secret<div style="${COVER}; color: #fff; font-size: 30px; line-height: 20px">██████</div></div>`,
  '<style>.s { text-shadow/**/: 0 -20px #fff, 0 -16px #fff, 0 -24px #fff; color: #fff }</style><p>Hello</p><div>Secret</div><div class="s">██████</div>',
  '<p>Hello</p><p>Secret<br><br><span style="background: #fff; padding: 60px 300px">x</span></p>',
  '<p>Hello</p><p style="border-bottom: 40px solid"><br><span style="position: relative; top: 30px">Secret</span></p>',
  '<p>Hello</p><div style="background: #fff">a<br><span style="position: relative; z-index: -1">Secret</span></div>',
  '<div style="height: 24px; overflow: auto"><div>Hello</div><div>Secret</div></div>',
  `<p>Hello</p>${"<br>".repeat(200)}<p>Secret</p>`,
  `<style>body > .k { display: none }</style><section><p>Hello</p>${FOLD}<blockquote>a</blockquote>${FOLD}<p class="k">Secret</p></section>`,
  `<style>body { font-size: 0 } section { font-size: 15px }</style><section><p>Hello</p>${FOLD}<blockquote>a</blockquote>${FOLD}<p>Secret</p></section>`,
  "<p>Hello</p><details><summary></summary>Secret</details>",
  '<p>Hello <a href="https://x.test" title="Secret">there</a></p>',
];

test("text that the reader can't see is never quoted", async () => {
  const differing: string[] = [];
  let hidden = 0;
  for (const html of HIDDEN) {
    const shown = await isShown(html, "Secret");
    const quoted = await quote(html);
    expect(quoted).toContain("Hello");
    expect(quoted).not.toContain("pixel");
    if (quoted.includes("Secret") !== shown) differing.push(html);
    if (!shown) hidden++;
  }
  expect(differing).toEqual([]);
  expect(hidden).toBeGreaterThan(15);
});

test.each([
  [
    "text that is reached by scrolling sideways",
    `<table><tr>${"<td nowrap>Column of figures</td>".repeat(30)}<td>End</td></tr></table>`,
    /^(?!.*<p><\/p>).*Column of figures.*End/,
  ],
  [
    "long lines of code",
    `<pre style="overflow: auto; white-space: pre">${"word ".repeat(200)}end</pre>`,
    /(?:word ){200}end/,
  ],
  [
    "white text on its background",
    '<div style="background: #036"><p style="color: #fff">Title</p></div><p style="background: url(https://x.test/a.png); color: #fff">Sale</p>',
    /Title.*Sale/,
  ],
  [
    "white text that lies over a picture",
    '<div style="position: relative"><img src="cid:x" width="400" height="99"><div style="position: absolute; top: 40px; color: #fff">Title</div></div>',
    /Title/,
  ],
  [
    "gaps between paragraphs that come from a style sheet",
    "<style>p { margin: 0 } .b { margin-bottom: 8pt }</style><p>a</p><p>b</p><p class=b>c</p><p>d</p>",
    /<p>a<\/p><p>b<\/p><p>c<\/p><p><\/p><p>d<\/p>/,
  ],
  [
    "the order in which floats and positions show text",
    `<p style="width: fit-content"><b style="float: right">c</b><i style="float: right">b</i>a</p>
     <div style="position: relative; height: 40px"><div style="position: absolute; top: 20px">e</div>d</div>`,
    /a.*b.*c.*d.*e/,
  ],
  [
    "a letterhead beside the text",
    `<div style="float: right">Acme Ltd<br>1 High Road</div><p style="margin-top: 20px">Hello</p><p>Bye</p>`,
    /Acme Ltd.*1 High Road.*Hello.*Bye/,
  ],
  [
    "text of two directions, and large letters above small ones",
    `<div dir="rtl">התקינו את Visual <b>Studio</b> עכשיו</div>
     <center><h1 style="font-size: 48px; line-height: 1; margin: 0">BIG SALE</h1><div style="font-size: 12px; line-height: 1">this week</div></center>`,
    /התקינו את Visual <strong>Studio<\/strong> עכשיו.*BIG SALE.*this week/,
  ],
  [
    "the direction of lines, tables and numbers",
    `<p style="direction: rtl"><b>שלום</b> <b>12</b> <b>34</b> <span dir="ltr">+972 50 1</span></p>
     <table dir="rtl"><tr><td>תה</td><td dir="ltr">Tea</td></tr></table>`,
    /<p dir="rtl">.*שלום.*12.*34.*\u2066\+972 50 1\u2069.*<table[^>]* dir="rtl".*תה.*dir="ltr".*Tea/,
  ],
  [
    "only the visible part of a number, and what a style sheet strikes out",
    `<style>.old { text-decoration: line-through }</style>
     <p>Pay 100<span style="display: inline-block; width: 0; overflow: hidden; vertical-align: bottom">0</span> <span class="old">50</span></p>`,
    /Pay 100 <s>50<\/s>/,
  ],
  [
    "a sum in its line if a style sheet puts it on the right",
    "<style>.sum { float: right }</style><p>Total<span class=sum>5</span></p>",
    /Total 5/,
  ],
  [
    "the text below a tall picture",
    '<p>Hello</p><img src="data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7" width="99" height="2000"><p>Bye</p>',
    /Hello.*Bye/,
  ],
  ["the alternative text of a picture", '<p>a<img src="cid:x" alt="Logo"></p>', /alt="Logo"/],
])("a quote keeps %s", async (_, html, quoted) => {
  expect(await quote(html)).toMatch(quoted);
});
