import { describe, expect, it } from "vitest";
import { cpuTime } from "../../../test/fixtures/cpuTime";
import { HOSTS } from "../hosts";
import { disarmTracking, injectTracking, stripTracking } from "./marks";

const service = "https://marks.example/";
const marks = { serviceBase: service, token: "abc-DEF_1", pixel: true, links: true };
const linkTo = (target: string) => `https://marks.example/l/abc-DEF_1?u=${encodeURIComponent(target)}`;

describe("marks in outgoing HTML", () => {
  it.each([
    [
      `<a href="https://a.example/?x=1&amp;y=2">a</a>`,
      `<a href="${linkTo("https://a.example/?x=1&y=2")}">a</a>`,
    ],
    [
      `<A title="a>b" HREF = 'HTTP://b.example'>b</A>`,
      `<A title="a>b" HREF = '${linkTo("HTTP://b.example")}'>b</A>`,
    ],
    [`<a href="mailto:a@b.example">m</a>`, `<a href="mailto:a@b.example">m</a>`],
    [`<a href="https://c.example/Unsubscribe">u</a>`, `<a href="https://c.example/Unsubscribe">u</a>`],
    [`<a href="${HOSTS.tracking}/l/t?u=x">w</a>`, `<a href="${HOSTS.tracking}/l/t?u=x">w</a>`],
    [
      `<a name="x" title='href="https://d.example"'>n</a>`,
      `<a name="x" title='href="https://d.example"'>n</a>`,
    ],
  ])("rewrites web links only: %s", (html, expected) => {
    expect(injectTracking(html, { ...marks, pixel: false })).toBe(expected);
  });

  it("puts the pixel at the end of the body", () => {
    const pixel = `<img src="https://marks.example/p/abc-DEF_1.gif" width="1" height="1" alt="" data-zm47-pixel="1"`;
    expect(injectTracking("<body>a$&</BODY></html>", marks)).toContain(`a$&${pixel}`);
    expect(injectTracking("<p>a</p>", marks)).toMatch(/<\/p><img [^>]+>$/);
  });
});

describe("taking marks out", () => {
  it("restores the original HTML", () => {
    const html = `<body><a href="https://a.example/?q=&quot;it&#39;s&quot;&amp;n=1">a</a><img src="https://a.example/p/b.gif"></body>`;
    expect(stripTracking(injectTracking(html, marks), service)).toBe(html);
  });

  it("recognises marks from our other services", () => {
    const marked = injectTracking("<p>x</p>", { ...marks, serviceBase: HOSTS.tracking });
    expect(stripTracking(marked.replace(' data-zm47-pixel="1"', ""), service)).toBe("<p>x</p>");
  });

  it("can leave pictures in their places that report nothing", () => {
    const disarmed = disarmTracking(injectTracking("<p>x</p>", marks), service);
    expect(disarmed).toMatch(/^<p>x<\/p><img /);
    expect(disarmed).not.toContain(service);
    expect(stripTracking(disarmed, service)).toBe("<p>x</p>");
  });

  it.each([
    ['https://x.example/" onmouseover="alert(1)', "https://x.example/&quot; onmouseover=&quot;alert(1)"],
    ["javascript:alert(1)", encodeURIComponent("javascript:alert(1)")],
  ])("never lets a target break out of its attribute: %s", (target, expected) => {
    expect(stripTracking(`<a href="${linkTo(target)}">`, service)).toBe(`<a href="${expected}">`);
  });

  it.each(["<img ", '<img src="', "<a "])("is not held up by tags that never end: %s", (piece) => {
    const html = piece.repeat(100_000);
    expect(cpuTime(() => stripTracking(injectTracking(html, marks), service))).toBeLessThan(3000);
  });

  it("leaves a malformed target as it is", () => {
    expect(stripTracking(`<a href="https://marks.example/l/t?u=%E0%A4%A">`, service)).toBe(
      `<a href="%E0%A4%A">`,
    );
  });
});
