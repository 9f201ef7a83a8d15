import { expect, test } from "vitest";
import { draftIdFromMessageId, draftMessageIds } from "./draftMessageIds";

test("a draft is found by the Message-IDs of its copies", () => {
  const [current, former] = draftMessageIds("42");
  expect([current, `<${former}>`, "draft-42@elsewhere", null].map(draftIdFromMessageId)).toEqual([
    "42",
    "42",
    undefined,
    undefined,
  ]);
});
