import { expect, it } from "vitest";
import { limitNesting } from "./nesting";

const times = (n: number, text: string) => text.repeat(n);

it("keeps the text of too deeply nested tags, and the tags around them", () => {
  const deep = (levels: number) =>
    `<p>a</p>${times(levels, '<div title="</div>">')}b${times(levels, "</div>")}<i>c</i>`;
  expect(limitNesting(deep(30_000)).replaceAll("<!>", "")).toBe(deep(500));
  for (const trick of ["<div/>", "<div></b>", "<div><!--</div>-->"]) {
    expect(limitNesting(times(30_000, trick)).split("<div").length).toBe(501);
  }
});

it("leaves long mail unchanged, even if end tags are omitted", () => {
  const rows = `<table>${times(2000, "<tr><td><font color=red>a<br><td><p>b<p>c <b>d</b><span>")}</table><div>e</div>`;
  expect(limitNesting(rows)).toBe(rows);
  for (const trick of ["<table><td><svg><td>", "<td><div>", "<table><td><template><td>"]) {
    expect(limitNesting(times(30_000, trick)).length).toBeLessThan(times(30_000, trick).length);
  }
});
