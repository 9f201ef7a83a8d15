import { afterEach, beforeEach, describe, expect, it } from "vitest";
import type { TestEngine } from "../../../test/fixtures/engine";
import { engineWithMail } from "../../../test/fixtures/engineWithMail";

let program: TestEngine;

beforeEach(() => {
  program = engineWithMail();
});
afterEach(() => program.close());

describe("tabs and labels", () => {
  it("are restored by undo", async () => {
    const { categories, labels, messages } = program.engine;
    const [red, blue] = [labels.create("Red").id, labels.create("Blue").id];
    labels.apply(["m1"], [red], []);
    labels.apply(["m1", "m2"], [blue], [red]);
    categories.move(["m1", "gone"], "promotions");
    expect(program.store.getMessage("m1")).toMatchObject({ category: "promotions", labels: [blue] });
    expect(categories.counts({})).toMatchObject({ primary: 2, promotions: 1 });
    await messages.undo();
    await messages.undo();
    expect(program.store.getMessage("m1")).toMatchObject({ category: "primary", labels: [red] });
    await expect(categories.move(["m1"], "junk" as "social")).rejects.toThrow("unknown category");
  });

  it("report inbox mail that moved to another tab when its body arrived", async () => {
    const { context, messages } = program.engine;
    program.store.moveMessages(["m2"], "me-all");
    const change = { from: "primary", to: "updates" } as const;
    context.notifyServices("onTabsReassigned", "me", [
      { id: "m1", ...change },
      { id: "m2", ...change },
    ]);
    const [moved] = program.payloads("mail:moved");
    expect(moved).toMatchObject({ reason: "auto", items: [{ id: "m1", toCategory: "updates" }] });
    program.store.cats.move(["m1"], "updates", "auto");
    await messages.undoAuto(moved!.token);
    expect(program.store.getMessage("m1")!.category).toBe("primary");
  });
});
