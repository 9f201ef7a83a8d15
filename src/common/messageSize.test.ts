import { expect, test } from "vitest";
import { base64Size, bodySize, estimateMessageSize, formatSize, rawFromBase64 } from "./messageSize";

test("sizes follow the encoding", () => {
  expect([0, -1, Number.NaN, 3, 57, 58].map(base64Size)).toEqual([0, 0, 0, 6, 78, 84]);
  expect(["", "AAAA", "AAA=", "A A\n=="].map(rawFromBase64)).toEqual([0, 3, 2, 1]);
  expect(estimateMessageSize({ html: "", text: "", attachments: [] }).total).toBe(2688);
  expect(estimateMessageSize({ html: "", text: "", attachments: [3, undefined] }).attachments).toEqual([
    326, 0,
  ]);
});

test("a pasted picture counts as a part, not as text", () => {
  expect(bodySize(`<img src="data:image/png;base64,${"A".repeat(76)}">`, "")).toBe(
    640 + Math.ceil('<img src="">'.length * 1.06) + base64Size(57) + 320,
  );
});

test("sizes are formatted briefly", () => {
  const sizes = [0, 1023, 1536, 1_572_864, 2 * 1_048_576, 150 * 1_048_576];
  expect(sizes.map(formatSize)).toEqual(["0 B", "1023 B", "2 KB", "1.5 MB", "2 MB", "150 MB"]);
});
