import type { Page } from "playwright-core";
import { afterEach, expect, test } from "vitest";
import type { Draft } from "../../src/common/records/drafts";
import { textToHtml } from "../../src/common/textToHtml";
import { appearanceOf, servePictures } from "./appearance";
import { core, given, openPage, page } from "./openPage";

/** Compares the reader, and a forward as it is sent, with the same HTML in a plain page. */

const HEIGHT = 900;
const picture = (name: string) => `https://pictures.test/${name}.png`;
const row = (cells: string) => `<table width="100%"><tr>${cells}</tr></table>`;

const MAILS = {
  "a receipt whose first column takes all the room": `
    <style>/* For <table> layouts */ body { width: 100% !important; margin: 0 }</style>
    ${row(`<td width="100%">Rent</td><td>€1,240.00</td><td><a href="https://x.test/a">Details</a></td>`)}
    ${row(`<td width="100%">Reference</td><td>7f3a9c2e41b84d6fa0c5e8d21b7a6c34</td>`)}
    ${row(`<td width="100%">Shop</td><td><img src="${picture("48x48-cc3300")}" alt="Logo"></td>`)}
    <img src="${picture("1x1-999999")}" width="400" height="1"><br>
    <img src="${picture("400x200-009933")}" height="40">`,
  "text on the colours of the body": `
    <html dir="rtl"><body class="night" bgcolor="#102030" text="#ffffff" link="#ffff99" style="height:100% !important">
    <style>.night h1 { color: #ffcc00 }</style>
    <h1>Tonight</h1><p>Doors open <a href="https://x.test/b">early</a></p><blockquote>Wonderful</blockquote>
    <p style="color: #ffffff">Welcome</p>`,
  "text on pictures and gradients": `
    ${row(`<td background="${picture("8x8-003366")}"><font color="#ffffff">Booking QX7</font></td>`)}
    <div style="background: url(${picture("8x8-ffeecc")})">Paper <a href="https://x.test/c">link</a></div>
    <div style="background: linear-gradient(#ffffff, #ddeeff); color: #222222">Gradient</div>
    <header style="background: #222222; color: #ffffff">Masthead</header><footer>Imprint</footer>`,
  "colours that need their background": `
    <style>.band { background: #003366 }</style>
    ${row(`<td bgcolor="#000000"><span style="color: #ffffff">Code <b>SAVE20</b></span></td>`)}
    <div class="band"><span style="color: #eeeeee">Password</span></div>
    <p style="color: #ffffff"><span style="background: #111111">Badge</span></p>`,
  "words that only the layout keeps apart": `
    <style>.line { display: block } .menu a { padding: 0 9px } .sum { float: right }</style>
    <p><b>Seats</b>\n<span>12</span>\n<span>14</span></p>
    <div><span class="line">Street</span><span class="line">Town</span></div>
    <center>One</center><center>Two</center>
    <a style="display: inline-block; padding: 9px" href="https://x.test/d">Home</a><a
      style="display: inline-block; padding: 9px" href="https://x.test/e"><code>Shop</code></a>
    <div class="menu"><a href="https://x.test/f">Help</a><a href="https://x.test/f">Account</a></div>
    <p>Total<span class="sum">€5</span></p>`,
  "lines that the sender hid": `
    <style>
      .preview, div.phone { display: none } .phone { display: block } .wide { display: none }
      @media screen and (max-width: 400px) { .desk { display: none !important } }
      @media (min-width: 401px) { .wide { display: block } }
    </style>
    <!--[if mso]><style>.desk { display: none }</style><![endif]-->
    <span class="preview">Preview</span><div style="max-height: 0; overflow: hidden">Teaser</div>
    <div style="opacity: 0">Ghost</div><p hidden>Secret</p><div class="phone">Phone</div>
    <img class="preview" src="${picture("9x9-000000")}" alt="Spare">
    <div class="desk">Desk</div><div class="wide">Wide</div>
    <div style="font-size: 0"><div style="font-size: 14px">Column</div></div>`,
  "plain text with addresses on consecutive lines": textToHtml("https://x.test/first\nhttps://x.test/second"),
};

/** A plain page without the program, as wide as the reader. */
let plain: Page;
afterEach(() => plain.close());

/** Opens the program with these mails in its inbox, and returns a function for each that shows it. */
async function receive(mails: string[], images: "allow" | "block", colorScheme?: "dark") {
  await openPage({ messages: 60, settings: { images } }, { width: 1500, height: HEIGHT, colorScheme });
  plain = await page.context().browser()!.newPage();
  await Promise.all([page, plain].map(servePictures));
  const { store } = core.program;
  const rows = page.locator("[role=row][data-id]");
  await rows.first().waitFor();
  const ids = await rows.evaluateAll((all): string[] => all.map((each) => each.dataset.id));
  // Mail from trusted senders would load its pictures anyway.
  const trusted = store.listAccounts().flatMap(({ trustedSenders }) => trustedSenders ?? []);
  const alone = store
    .getMessages(ids)
    .filter(({ from }) => !trusted.includes(from!.email))
    .filter(
      ({ threadId, risk }) => store.getThread(threadId)?.messageIds.length === 1 && !risk?.reasons.length,
    );
  return mails.map((html, at) => {
    const { id } = alone[at]!;
    store.setBody({ ...store.getBody(id)!, html, text: null });
    return () => show(id);
  });
}

async function show(id: string) {
  await page.locator(`[role=row][data-id="${id}"]`).click();
  const frame = page.locator(`article[data-id="${id}"] iframe`);
  // The frame itself is replaced when the rest of the conversation arrives.
  const width = await frame.locator("..").evaluate((place): number => place.clientWidth);
  await plain.setViewportSize({ width, height: HEIGHT });
  const body = frame.contentFrame().locator("body");
  return { body, look: async () => appearanceOf(body, await frame.screenshot()) };
}

async function plainLook(html: string) {
  // New content alone would keep the link colour of the last body.
  await plain.goto("about:blank");
  await plain.setContent(`<!doctype html>${html}`);
  return appearanceOf(plain.locator("body"), await plain.screenshot());
}

/** The quoted part of a forward of the open mail, as it is sent. */
async function forward(): Promise<string> {
  core.requests.length = 0;
  await page.keyboard.press("f");
  await page.locator(".tiptap blockquote").first().waitFor();
  await page.getByRole("combobox", { name: "To" }).fill("ann@x.example");
  await page.getByRole("button", { name: "Send", exact: true }).click();
  await page.locator(".tiptap").waitFor({ state: "detached" });
  const [{ html }] = (await given("compose:send")) as [Draft];
  return html.slice(html.indexOf("<blockquote"));
}

const NAMES = Object.keys(MAILS);
const SOURCES = Object.values(MAILS);
const FLAWLESS = { broken: [], faint: [], scrollsSideways: false };

test.each([
  ["light", "allow", undefined],
  ["dark", "allow", "dark"],
  ["light, with pictures blocked", "block", undefined],
] as const)("mail looks as in a plain page: %s", async (_, images, colorScheme) => {
  for (const [at, open] of (await receive(SOURCES, images, colorScheme)).entries()) {
    const { look } = await open();
    const { words, pictures } = await plainLook(SOURCES[at]!);
    const inWords = SOURCES[at]!.includes('alt="Logo"') ? ["Logo"] : [];
    const shown = images === "allow" ? { words, pictures } : { words: [...words, ...inWords] };
    await expect.poll(look, { message: NAMES[at] }).toMatchObject({ ...FLAWLESS, ...shown });
  }
});

test("a forward says what the original said", async () => {
  for (const [at, open] of (await receive(SOURCES, "block")).entries()) {
    await open();
    const { words, pictures } = await plainLook(SOURCES[at]!);
    expect(await plainLook(await forward()), NAMES[at]).toMatchObject({ ...FLAWLESS, words, pictures });
  }
});

test("content too wide for the reader is made to fit, and pictures keep their proportions", async () => {
  const html =
    row(`<td>https://x.test/${"a1".repeat(150)}</td>`) +
    row(`<td><img src="${picture("20x10-003366")}" width="2000" height="1000"></td>`) +
    row(`<td width="100%">Shop</td><td><img src="${picture("48x48-cc3300")}"></td>`);
  const [open] = await receive([html], "allow");
  const { look } = await open!();
  await expect.poll(look).toMatchObject({ scrollsSideways: false, pictures: [expect.any(String), "48x48"] });
  const [width, height] = (await look()).pictures[0]!.split("x").map(Number);
  expect(width! / height!).toBeCloseTo(2, 1);
});

test("lists keep their numbers", async () => {
  const [open] = await receive(
    [
      `<ol start="7"><li>a</li><li value="12">b</li><li>c</li></ol>
      <ol type="A"><li>d</li></ol><ol reversed><li>e</li><li>f</li></ol>`,
    ],
    "block",
  );
  const markers = async (html: string) => {
    await plain.setContent(html);
    const { nodes } = await (await plain.context().newCDPSession(plain)).send("Accessibility.getFullAXTree");
    return nodes.filter(({ role }) => role?.value === "ListMarker").map(({ name }) => name!.value.trim());
  };
  const numbers = ["7.", "12.", "13.", "A.", "2.", "1."];
  expect(await markers(await (await open!()).body.innerHTML())).toEqual(numbers);
  expect(await markers(await forward())).toEqual(numbers);
});
