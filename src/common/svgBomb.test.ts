import { expect, it } from "vitest";
import { isSvgBomb } from "./svgBomb";

const drawing = (content: string) =>
  `<?xml version="1.0"?><svg xmlns="http://www.w3.org/2000/svg">${content}</svg>`;
const levels = (level: (n: number) => string) => Array.from({ length: 9 }, (_, n) => level(n)).join("");

it("tells ordinary drawings from tiny ones that would take forever to draw", () => {
  const icon = `<g clip-path="url(#a)">${"<path d='M0 0h9'/>".repeat(12)}</g>
    <defs><clipPath id="a"><rect/></clipPath><filter id="b"><feFlood/><feBlend/></filter></defs>`;
  const cases: [string, boolean][] = [
    [icon, false],
    ["<path d='M0 0h9' fill='url(#gradient)'/>".repeat(5000), false],
    [levels((n) => `<g id="a${n + 1}">${`<use href="#a${n}"/>`.repeat(10)}</g>`), true],
    [levels((n) => `<s:g id="a${n + 1}">${`<s:use href="#a${n}"/>`.repeat(10)}</s:g>`), true],
    [levels((n) => `<mask id="a${n + 1}">${`<rect mask="url(#a${n})"/>`.repeat(10)}</mask>`), true],
    [`<g id="a">${"<path/>".repeat(3000)}</g>${'<use href="#a"/>'.repeat(3000)}`, true],
    ['<image href="data:image/svg+xml;base64,PHN2Zz4="/>', true],
  ];
  for (const [content, endless] of cases) {
    expect([content.slice(0, 60), isSvgBomb(drawing(content))]).toEqual([content.slice(0, 60), endless]);
  }
  expect(isSvgBomb(Buffer.from(drawing(""), "utf16le").toString("latin1"))).toBe(true);
});
