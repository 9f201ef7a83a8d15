import { isDeepStrictEqual } from "node:util";
import { expect, test } from "vitest";
import { type Base64, PieceReader, toPieces } from "./wire";

const base64: Base64 = {
  encode: (bytes) => Buffer.from(bytes).toString("base64"),
  decode: (text) => Buffer.from(text, "base64"),
};

function cross(...values: unknown[]): { arrived: unknown[]; longest: number } {
  const arrived: unknown[] = [];
  const reader = new PieceReader(base64, (value) => arrived.push(value));
  let longest = 0;
  for (const piece of values.flatMap((value) => [...toPieces(value, base64)])) {
    longest = Math.max(longest, piece.length);
    reader.take(piece);
  }
  return { arrived, longest };
}

test("values arrive as they were, in order and in small texts", () => {
  const bytes = new Uint8Array(2_000_000).map((_, i) => i % 251);
  const values = [
    {
      id: 1,
      args: [undefined, null, "สวัสดี 👋", { deep: [new Uint8Array(0), bytes.subarray(3)] }, undefined],
    },
    `${"x".repeat(256 * 1024 - 11)}${"👋".repeat(400_000)}`,
    bytes,
    { bytes: "not bytes", list: [], html: `${"<p>".repeat(100_000)}${"👋".repeat(200_001)}`, after: ["x"] },
  ];
  const { arrived, longest } = cross(...values);
  expect(isDeepStrictEqual(arrived, values)).toBe(true);
  expect(longest).toBeLessThan(300_000);
});

test("a forged place for bytes touches nothing", () => {
  const reader = new PieceReader(base64, () => {});
  expect(() => reader.take('.[{},[[["__proto__","polluted"],null]]]')).toThrow();
  expect({}).not.toHaveProperty("polluted");
});
