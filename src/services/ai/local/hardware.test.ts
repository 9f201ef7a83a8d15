import { expect, test } from "vitest";
import { expectedSeconds, graphicsOf } from "./hardware";
import { modelsFor } from "./modelCatalog";

test.each([
  ["NVIDIA GeForce RTX 4060", 0x10de, true],
  ["Microsoft Basic Render Driver", 0x1414, false],
  ["Qualcomm Adreno X1-85", null, false],
  ["Some card", 0x5143, false],
  ["", 0x8086, true],
  ["", null, false],
])("whether %s (%s) can run models", (name, vendorId, isUsable) => {
  const card = { name, vendorId };
  expect(graphicsOf(card, true)).toEqual({ name: name || null, isUsable });
  // The installed engine has no build for this card.
  expect(graphicsOf(card, false).isUsable).toBe(false);
});

test("how long a summary takes, by model and machine", () => {
  const [large, small] = modelsFor("x64").map(({ sizeBytes }) => sizeBytes);
  const seconds = [large!, small!].flatMap((size) =>
    [false, true].map((gpu) => expectedSeconds(size, 8, gpu)),
  );
  expect(seconds).toEqual([27, 9, 9, 4]);
});
