import { expect, it } from "vitest";
import { shorten } from "./shorten";

const rules = (count: number) => `<style>${"p ~ * { color: red }".repeat(count)}</style>`;

it("keeps a large newsletter whole, and shortens mail that would block the window", () => {
  const newsletter = rules(1500) + "<tr><td>Offer</td></tr>".repeat(2000);
  expect(shorten(newsletter)).toBe(newsletter);
  expect(shorten("<p>Hello</p>".repeat(400_000))).toBe("<p>Hello</p>".repeat(20_000));
  expect(shorten(`<p>${"a".repeat(9_000_000)}`)).toBe(`<p>${"a".repeat(500_000)}`);
  const picture = `<p>A picture:<img src="data:image/png;base64,${"A".repeat(9_000_000)}">`;
  expect(shorten(picture) === picture).toBe(true);
  expect(shorten(rules(9999) + "<p>Hello</p>".repeat(10_000))).toBe(rules(9999) + "<p>Hello</p>".repeat(999));
});
