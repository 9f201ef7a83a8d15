import { isDeepStrictEqual } from "node:util";
import { expect, test } from "vitest";
import { ChunkReader } from "./decode";
import { toChunks } from "./encode";
import type { Base64Codec } from "./format";

const base64: Base64Codec = {
  encode: (bytes) => Buffer.from(bytes).toString("base64"),
  decode: (text) => Buffer.from(text, "base64"),
};

const chunksOf = (...values: unknown[]) => values.flatMap((value) => [...toChunks(value, base64)]);

function read(chunks: string[]) {
  const arrived: unknown[] = [];
  const failed: unknown[] = [];
  const reader = new ChunkReader(
    base64,
    (value) => arrived.push(value),
    (_, partial) => failed.push(partial),
  );
  for (const chunk of chunks) reader.receive(chunk);
  return { arrived, failed };
}

test("values arrive unchanged, in order and in small chunks", () => {
  const bytes = new Uint8Array(2_000_000).map((_, i) => i % 251);
  const values = [
    {
      id: 1,
      args: [undefined, null, "สวัสดี 👋", { deep: [new Uint8Array(0), bytes.subarray(3)] }, undefined],
    },
    `${"x".repeat(256 * 1024 - 11)}${"👋".repeat(400_000)}`,
    bytes,
    { bytes: "not bytes", list: [], html: `${"<p>".repeat(100_000)}${"👋".repeat(200_001)}`, after: ["x"] },
    { ["__proto__"]: "x".repeat(300_000) },
  ];
  const chunks = chunksOf(...values);
  expect(isDeepStrictEqual(read(chunks).arrived, values)).toBe(true);
  expect(Math.max(...chunks.map(({ length }) => length))).toBeLessThan(300_000);
});

test("a forged path for bytes changes nothing", () => {
  expect(read(['.[{},[[["__proto__","polluted"],null]]]'])).toEqual({ arrived: [], failed: [{}] });
  expect({}).not.toHaveProperty("polluted");
});

test.each([
  ["no place for its text", ['.[{"id":1},[[["a"],2,"text"],[["b"],1,"text"]]]', "~aa", "~b"], { id: 1 }],
  ["too many bytes", ['.[{"id":1,"a":null},[[["a"],1]]]', "~AAAA"], { id: 1 }],
  ["a missing end", ['.[{"id":1,"a":null},[[["a"],5,"text"]]]', "~aa"], { id: 1 }],
  ["broken JSON", ['+[{"id"', ".", "~aa"], undefined],
])("a value with %s fails alone", (_, broken, partial) => {
  const next = { id: 2, bytes: new Uint8Array([1, 2]) };
  expect(read([...broken, ...chunksOf(next)])).toMatchObject({ arrived: [next], failed: [partial] });
});
