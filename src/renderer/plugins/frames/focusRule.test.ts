import { expect, test } from "vitest";
import { type FocusReasons, mayTakeFocus } from "./focusRule";
import type { RegisteredFrame } from "./frames";

const panel = { surface: "sidebar" } as RegisteredFrame;
const other = { surface: "sidebar" } as RegisteredFrame;
const hidden = { surface: "background" } as RegisteredFrame;

const NOW = 10_000;
const NO_REASON: FocusReasons = {
  lastPress: null,
  lastTabAt: Number.NEGATIVE_INFINITY,
  returningTo: null,
};

test.each<[string, RegisteredFrame, Partial<FocusReasons>, boolean]>([
  ["without a reason", panel, {}, false],
  ["after a click in it", panel, { lastPress: { frame: panel, at: NOW - 400 } }, true],
  ["long after a click in it", panel, { lastPress: { frame: panel, at: NOW - 600 } }, false],
  ["after a click in another frame", panel, { lastPress: { frame: other, at: NOW } }, false],
  ["after the Tab key", panel, { lastTabAt: NOW - 400 }, true],
  ["long after the Tab key", panel, { lastTabAt: NOW - 600 }, false],
  ["when the page gives it back", panel, { returningTo: panel }, true],
  ["when the page gives it back to another frame", panel, { returningTo: other }, false],
  ["after the Tab key, if the frame is hidden", hidden, { lastTabAt: NOW }, false],
])("whether a frame may take the focus %s", (_, frame, reasons, expected) => {
  expect(mayTakeFocus(frame, NOW, { ...NO_REASON, ...reasons })).toBe(expected);
});
