import { expect, it } from "vitest";
import type { DrawingNote, Suspect } from "../../common/records/suspects";
import type { PageLoss } from "../../desktop/desktop";
import { Blame } from "./blame";

const open: Suspect = { kind: "mail", id: "open" };
const next: Suspect = { kind: "mail", id: "next" };
const panel: Suspect = { kind: "pluginFrame", id: "panel" };

const loss = (cause: PageLoss["cause"], note: Partial<DrawingNote>): PageLoss => ({
  cause,
  note: { working: [], changing: [], painting: [], shown: [open, panel], ...note },
});

it.each<[string, PageLoss, Suspect | null]>([
  ["the mail that is laid out in advance", loss("layout", { working: [next], changing: [open] }), next],
  ["the mail under the pointer", loss("layout", { changing: [open, open, panel] }), open],
  [
    "a frame that stops the painting",
    loss("painting", { changing: [open, panel], painting: [panel] }),
    panel,
  ],
  ["nothing that is merely open", loss("layout", {}), null],
  ["neither of two that have changed", loss("layout", { changing: [open, next] }), null],
  ["no mail for a script's loop", loss("script", { changing: [open] }), null],
  ["no mail for an end from outside", loss("killed", { working: [open] }), null],
  ["no mail for the painting while a frame is there", loss("painting", { painting: [open] }), null],
])("blames %s", (_, lost, culprit) => {
  expect(new Blame().findCulprit(lost)).toBe(culprit);
});

it("blames the only item present at two hangs, but not at two crashes", () => {
  const blame = new Blame();
  const losses = [loss("crash", {}), loss("crash", {}), loss("painting", {})];
  expect(losses.map((lost) => blame.findCulprit(lost))).toEqual([null, null, null]);
  expect(blame.findCulprit(loss("painting", { shown: [next, panel] }))).toBe(panel);
});
