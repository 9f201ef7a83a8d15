import { afterAll, beforeAll, beforeEach, expect, it } from "vitest";
import { WebService } from "../fixtures/webService";
import { core, given, openPage, page } from "./openPage";

/** The server that hosts the mails' pictures; it records every request. */
const stranger = new WebService(() => ({ headers: { "content-type": "image/gif" }, body: "" }));
let host: string;
const fetched = () => stranger.calls.map(({ path }) => path);

beforeAll(async () => {
  host = new URL((await stranger.start()).url).host;
});

afterAll(() => stranger.close());

beforeEach(async () => {
  stranger.calls.length = 0;
  await openPage();
  await page.locator("[role=row]").first().waitFor();
});

/** Opens the first message with this body and returns its frame. */
async function open(html: string) {
  core.write("Boat", html);
  await page.locator("[role=row]", { hasText: "Boat" }).first().click();
  await page.locator("article iframe").waitFor();
  const frame = page.frameLocator("article iframe");
  await frame.getByText("The end").waitFor();
  return frame;
}

it("loads nothing from the network until the reader asks for it", async () => {
  const tricks = [
    `<img src="http://${host}/plain.gif">`,
    `<img src=http://${host}/unquoted.gif>`,
    `<img src=" http://${host}/blank.gif">`,
    `<img src="&#104;ttp://${host}/entity.gif">`,
    `<img src="//${host}/scheme.gif">`,
    `<div style="background:url(&quot;http://${host}/style.gif&quot;)">.</div>`,
    `<style>p { background: url(http://${host}/sheet.gif) }</style><p>.</p>`,
    `<div style="background:image-set('http://${host}/set.gif' 1x)">.</div>`,
    `<div style="background:u\\72l(http://${host}/escaped.gif)">.</div>`,
    `<table><tr><td background=' http://${host}/cell");a.gif'>.</td></tr></table>`,
    `<body background="http://${host}/body.gif">`,
  ];
  const silent = `
    <link rel="stylesheet" href="http://${host}/link.css"><style>@import url(http://${host}/import.css);</style>
    <iframe src="http://${host}/frame"></iframe><object data="http://${host}/object"></object>
    <video poster="http://${host}/poster.gif"></video><img srcset="http://${host}/srcset.gif 1x">
    <svg><image href="http://${host}/svg.gif"/></svg><meta http-equiv="refresh" content="0;url=http://${host}/gone">`;
  const frame = await open(`${tricks.join("")}${silent}<p>The end</p>`);
  await page.waitForTimeout(500);
  expect(fetched()).toEqual([]);

  await page.getByText(`${tricks.length} remote images blocked.`).waitFor();
  await page.getByRole("button", { name: "Load images" }).click();
  await frame.getByText("The end").waitFor();
  await expect.poll(() => stranger.calls.length).toBe(tricks.length);
  expect(fetched().filter((path) => !path.endsWith(".gif"))).toEqual([]);
});

it("loads no pictures for a prefetched mail, even when pictures are allowed", async () => {
  await openPage({ settings: { images: "allow" } });
  const rows = page.locator("[role=row]");
  const next = await rows.nth(1).getAttribute("data-id");
  const { store } = core.program;
  const html = `<img src="http://${host}/seen.gif"><p>The end</p>`;
  store.setBody({ ...store.getBody(next!)!, html, text: null });
  await rows.first().click();
  await expect.poll(() => given("messages:body")).toContain(next);
  await page.waitForTimeout(500);
  expect(fetched()).toEqual([]);

  await page.keyboard.press("j");
  await page.frameLocator("article iframe").getByText("The end").waitFor();
  await expect.poll(fetched).toContain("/seen.gif");
});

it("runs no code from a mail", async () => {
  const frame = await open(`
    <script>parent.hacked = 1</script><img src="x" onerror="parent.hacked = 2">
    <svg onload="parent.hacked = 3"></svg><math><mi onclick="parent.hacked = 4"></mi></math>
    <form action="http://${host}/form"><input name="password"><button>Send</button></form>
    <a href="javascript:parent.hacked = 5">Script</a><a href="file:///etc/passwd">File</a>
    <style><!-- h1 { color: rgb(1, 2, 3) } --></style><h1>Styled</h1>
    <p data-nuvelo-pill="x" data-pm-slice="1 1 []" data-zm47-signature="">The end</p>`);
  await frame.getByText("Script").click();
  await frame.getByText("File").click();
  expect(await page.evaluate(() => "hacked" in globalThis)).toBe(false);
  expect(await given("shell:openExternal")).toEqual([]);
  // The sandbox is the second defence, for whatever gets past the sanitiser.
  expect(await page.locator("article iframe").getAttribute("sandbox")).toBe("allow-same-origin");
  const harmful = "script, svg, math, form, input, button, [onerror], [data-pm-slice], [data-zm47-signature]";
  expect(await frame.locator(harmful).count()).toBe(0);
  expect(
    await frame
      .locator("h1")
      .evaluate((title) => title.ownerDocument.defaultView!.getComputedStyle(title).color),
  ).toBe("rgb(1, 2, 3)");
});

it("lets no style sheet turn into markup when it is rewritten after sanitising", async () => {
  const frame = await open(`
    <style>p { content: "\\3c /style>\\3c form>\\3c input type=password>" }</style>
    <style>p { content: "<@import;/style><@import;input type=password>" }</style>
    <style>@media (1px < width) { p { font-family: "\\3c /b>" } }</style><p>The end</p>`);
  expect(await frame.locator("form, input").count()).toBe(0);
  const font = await frame
    .locator("p")
    .evaluate((end) => end.ownerDocument.defaultView!.getComputedStyle(end).fontFamily);
  expect(font).toBe('"</b>"');
});

it("leaves out blurs and endless shadows, and keeps the styles that honest mail uses", async () => {
  const shadows = `${"0 0 99px red, ".repeat(2000)} 0 0 red`;
  const frame = await open(`
    <style>p { filter: blur(9px) !important; box-shadow: ${shadows}; text-shadow: ${shadows} }</style>
    <style>h1:first-of-type { columns: 2; text-shadow: 1px 1px red }</style><h1>Honest</h1>
    <p style="filter:blur(9px)!important">b</p><p style="f\\69lter: blur(9px)!important">c</p><p>The end</p>a${"&#x301;".repeat(200_000)}`);
  const styles = await frame.locator("h1, p").evaluateAll((all) =>
    all.map((each) => {
      const { columnCount, textShadow, boxShadow, filter } =
        each.ownerDocument.defaultView!.getComputedStyle(each);
      return `${columnCount} ${textShadow} ${boxShadow} ${filter}`;
    }),
  );
  expect(new Set(styles)).toEqual(new Set(["2 rgb(255, 0, 0) 1px 1px 0px none none", "auto none none none"]));
});

it("draws no embedded picture that would take gigabytes, alone or with others, nor does an answer", async () => {
  /** A tiny file that declares a large picture. */
  const gif = (side: string, note = "") =>
    Buffer.from(`474946383961${side}${side}800000000000ffffff2c00000000010001000002024401003b${note}`, "hex");
  const data = (file: Buffer) => `data:image/gif;base64,${file.toString("base64")}`;
  const [giant, large] = ["803e", "0010"];
  const percentEncoded = gif(giant!).toString("hex").replace(/../g, "%$&");
  const url = data(gif(giant!));
  const many = Array.from({ length: 9 }, (_, n) => `<img alt="m" src="${data(gif(large!, `0${n}`))}">`);
  const frame = await open(`
    <img alt="a" src="${url}"><img alt="b" src="${url}" style="background:url(${url})">
    <img alt="c" src="data:image/png,${percentEncoded}"><table background="${url}"><tr><td>d</table>
    <p style="background:url(${url.replace("data", "d\\61ta")})">e</p>
    <style>p { --picture: "${url.replace("data", "d\\61ta")}"; background: image-set(var(--picture) 1x) }</style>
    <i style="--picture: '${url.replace("data", "da\\\fta")}'; background: image-set(var(--picture) 1x)">g</i>
    <style>h1 { color: rgb(1, 2, 3); content: "/*"; background: url(${url}) } /* */</style><h1>Honest</h1>
    <b style="background:url(data:image/gif;base64,R0lGODlhAQABAAAAADs=)">f</b>${many.join("")}<p>The end</p>`);
  const html = await frame.locator("html").evaluate((root) => root.outerHTML);
  const shown = html.match(/data:image[^"')&]+/g) ?? [];
  // Six large pictures fit into the memory that a mail may use.
  expect(shown).toEqual([
    "data:image/gif;base64,R0lGODlhAQABAAAAADs=",
    ...many.slice(0, 6).map((img) => /data[^"]+/.exec(img)![0]),
  ]);
  expect(await frame.locator(".nuvelo-picture").allTextContents()).toEqual(["a", "b", "c", "m", "m", "m"]);
  const styles = await frame.locator("h1, i").evaluateAll((elements) =>
    elements.map((element) => {
      const { color, backgroundImage } = element.ownerDocument.defaultView!.getComputedStyle(element);
      return element.localName === "h1" ? color : backgroundImage;
    }),
  );
  expect(styles).toEqual(["none", "rgb(1, 2, 3)"]);

  await page.keyboard.press("r");
  await page.locator(".tiptap").getByText("Honest").waitFor();
  expect(await page.locator(".tiptap img[src]").count()).toBe(6);
});

it("leaves out rules that would let a small mail keep the window matching selectors for minutes", async () => {
  const rules = Array.from(
    { length: 3000 },
    (_, n) => `q${n} ~ * ~ * ~ b { top: ${n}px } i:h\\61s(* ~ b) { left: ${n}px }`,
  );
  const frame = await open(`
    <style>@media all { ${rules.join("")} } p { color: rgb(1, 2, 3) }</style><p>The end</p>${"<b>x</b>".repeat(2000)}`);
  const colour = await frame
    .locator("p")
    .evaluate((end) => end.ownerDocument.defaultView!.getComputedStyle(end).color);
  expect(colour).toBe("rgb(1, 2, 3)");
});

it.each([
  60_000,
  // To the end of the table.
  0,
])(
  "ignores spans of 1000 columns and %i rows in a large table, and keeps them in a small one",
  async (rowspan) => {
    const spans = () =>
      page
        .frameLocator("article iframe")
        .locator("td")
        .evaluateAll((cells) => [...new Set(cells.map((cell) => cell.getAttribute("colspan")))]);
    const rows = `<tr>${`<td colspan=1000 rowspan=${rowspan}>x</td>`.repeat(3)}</tr>`.repeat(3000);
    await open(`<table>${rows}</table><p>The end</p>`);
    expect(await spans()).toEqual([null]);
    await page.keyboard.press("r");
    await page.locator(".tiptap").getByText("The end").waitFor();

    await openPage();
    await open(`<table><tr><td colspan=1000 rowspan=${rowspan}>x</td></tr></table><p>The end</p>`);
    expect(await spans()).toEqual(["1000"]);
  },
);

it("draws nothing that expands endlessly from a little markup", async () => {
  const levels = Array.from({ length: 30 }, (_, n) => n);
  const uses = (n: number) => `<use href="#a${n}"/>`.repeat(10);
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"><g id="a0"><path/></g>${levels
    .map((n) => `<g id="a${n + 1}">${uses(n)}</g>`)
    .join("")}</svg>`;
  const drawing = `data:image/svg+xml;base64,${Buffer.from(svg).toString("base64")}`;
  const frame = await open(`
    <style>${levels.map(() => "p, b { &, & & {").join("")} top: 0 ${"}}".repeat(30)} p { color: rgb(1, 2, 3) }</style>
    <style>${"a{".repeat(20_000)}</style><style>${":is(".repeat(20_000)}</style>
    <style>b { display: block; background: url(${drawing.replace("svg", "s\\76g")}) }</style><b>b</b>
    <img src="${drawing}" alt="A drawing"><img src="data:image/svg+xml,${encodeURIComponent(svg)}">
    <b style="background: url(${drawing})">b</b><p>The end</p>`);
  await frame.getByText("A drawing").waitFor();
  const colour = await frame
    .locator("p")
    .evaluate((end) => end.ownerDocument.defaultView!.getComputedStyle(end).color);
  expect(colour).toBe("rgb(1, 2, 3)");

  await page.keyboard.press("r");
  await page.locator(".tiptap").getByText("The end").waitFor();
});

it("opens links externally, and asks first when a link's text names another site", async () => {
  const frame = await open(`
    <a href="https://news.example/a?b=1&amp;c=2">News</a>
    <a href=https://evil.example/login>https://bank.example</a><p>The end</p>`);
  await frame.getByText("News").click();
  await frame.getByText("News").click({ button: "middle" });
  const news = "https://news.example/a?b=1&c=2";
  await expect.poll(() => given("shell:openExternal")).toEqual([news, news]);

  await frame.getByText("bank.example").click();
  await page.getByRole("alertdialog").getByRole("button", { name: "Cancel" }).click();
  await frame.getByText("bank.example").click({ button: "middle" });
  expect(await given("shell:openExternal")).toHaveLength(2);
  await page.getByRole("alertdialog").getByRole("button", { name: "Open" }).click();
  await expect.poll(() => given("shell:openExternal")).toEqual([news, news, "https://evil.example/login"]);
  expect(
    page
      .context()
      .browser()!
      .contexts()
      .flatMap((context) => context.pages()),
  ).toHaveLength(1);
});

it("opens a letter for the link of an address, with nothing that its writer doesn't see", async () => {
  const fields = "cc=c@x.org&bcc=spy@x.org&attach=/etc/passwd&subject=A%0D%0AB&body=One%0ATwo";
  const frame = await open(`<a href="mailto:Ann%20%3Cann@x.org%3E?${fields}">Write</a><p>The end</p>`);
  await frame.getByText("Write").click();
  await page.locator(".tiptap").getByText("Two").waitFor();
  await page.getByRole("button", { name: "Close (saves draft)" }).click();
  await expect
    .poll(() => core.program.store.listDrafts())
    .toMatchObject([
      {
        accountId: core.messages("Boat")[0]!.accountId,
        to: [{ name: "Ann", email: "ann@x.org" }],
        cc: [{ name: "", email: "c@x.org" }],
        bcc: [],
        subject: "A B",
        attachments: [],
      },
    ]);
  expect(await given("shell:openExternal")).toEqual([]);
});

it("shows the address that an answer goes to, unless the user has saved the person's name", async () => {
  const { store } = core.program;
  const [mail] = core.messages("Boat");
  const [bob, ann] = ["bob@nuvelo-test.example", "ann@x.org"].map((email) => ({ name: "Bob", email }));
  store.upsertMessages([
    { ...mail!, from: { name: "Bob", email: "bob@nuvelo.test" }, replyTo: [bob!], cc: [ann!] },
  ]);
  const contact = { sourceId: "1", collection: "", etag: null, phones: [], company: "", photo: null };
  store.book.upsertContacts(null, "import", [{ ...contact, name: "Ann Lee", emails: ["ann@x.org"] }]);
  await open("<p>The end</p>");
  await page.keyboard.press("a");
  await page.locator(".tiptap").getByText("The end").waitFor();
  const recipients = page.locator("section span:has(> button[aria-label=Remove])");
  await expect.poll(() => recipients.allTextContents()).toEqual(["Bobbob@nuvelo-test.example", "Ann Lee"]);
});

it("a mail that can't be drawn takes down its own card only", async () => {
  const frame = await open(
    "<div><frameset cols=50%><frame src=x><noframes><p>The end</p></noframes></frameset></div>",
  );
  expect(await frame.locator("frameset, frame").count()).toBe(0);
  const body = core.program.engine.messages.body;
  const broken = core.messages("Re: Invoice")[0]!.id;
  core.answer("messages:body", async (id) => {
    const content = await body(id as string);
    return id === broken ? { ...content, body: { ...content.body, html: { trim: 1 } } } : content;
  });
  await page.locator(`[role=row][data-id="${broken}"]`).click();
  await page.getByText("This part can’t be shown.").waitFor();
  await page.locator("[role=row]", { hasText: "Boat" }).first().click();
  await frame.getByText("The end").waitFor();
});

it("lists a mail whatever Message-ID its sender gives it", async () => {
  await openPage({}, {}, ({ program }) => {
    program.store.stmt("UPDATE messages SET message_id = 'constructor' WHERE subject LIKE 'Boat%'").run();
  });
  await open("<p>The end</p>");
});

it("shows the alt text of a picture that is blocked or fails to load", async () => {
  const frame = await open(`<img src="http://${host}/a.gif" alt="Summer sale"><p>The end</p>`);
  await frame.getByText("Summer sale").waitFor();
  await page.getByRole("button", { name: "Load images" }).click();
  await expect.poll(fetched).toEqual(["/a.gif"]);
  // It loaded, but isn't a picture.
  await frame.getByText("Summer sale").waitFor();
  expect(await frame.locator("img").count()).toBe(0);
});

it("loads no pictures for a mail whose text turns out to be dangerous, even when pictures are allowed", async () => {
  await openPage({ settings: { images: "allow" } });
  const { body } = core.program.engine.messages;
  const reasons = [{ code: "link-mismatch", level: "danger", detail: "a.example → b.example" }];
  core.answer("messages:body", async (id) => ({
    ...(await body(id as string)),
    risk: { level: "danger", reasons },
  }));
  await open(`<img src="http://${host}/seen.gif"><p>The end</p>`);
  await page.getByText("1 remote image blocked.").waitFor();
  expect(fetched()).toEqual([]);
});

it("a giant mail shows its beginning, and all of it when the reader asks", async () => {
  const frame = await open(`<p>The end</p>${"<i>x</i>".repeat(30_000)}<p>Last word</p>`);
  expect(await frame.getByText("Last word").count()).toBe(0);
  await page.getByRole("button", { name: "Show all", exact: true }).click();
  await frame.getByText("Last word").waitFor();
});
