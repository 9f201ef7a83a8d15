import { afterEach, beforeEach, describe, expect, it } from "vitest";
import type { TestEngine } from "../../../test/fixtures/engine";
import { engineWithMail, inbox } from "../../../test/fixtures/engineWithMail";
import { aFolder, anAccount, anEnvelope } from "../../../test/fixtures/records";
import type { Rule } from "../../common/records/rules";

let program: TestEngine;
const placeOf = (id: string) => program.store.getMessage(id)?.folderId;

beforeEach(() => {
  program = engineWithMail();
});
afterEach(() => program.close());

describe("rules", () => {
  const save = (changes: Partial<Rule>) =>
    program.engine.rules.save({
      id: "",
      accountId: null,
      name: " ",
      enabled: true,
      match: "all",
      conditions: [{ field: "subject", value: "invoice" }],
      actions: [],
      position: 7,
      createdAt: "",
      ...changes,
    });

  it("run on the inbox on request, and can be undone", async () => {
    const { rules, labels, messages } = program.engine;
    const label = labels.create("Bills");
    save({
      name: "Bills",
      actions: [
        { kind: "markRead" },
        { kind: "applyLabel", labelId: label.id },
        { kind: "move", folderId: "me-custom" },
      ],
    });
    expect(await rules.runNow()).toBe(3);
    expect(program.store.getMessage("m1")).toMatchObject({
      folderId: "me-custom",
      labels: [label.id],
      flags: { seen: true },
    });
    const [moved, ...others] = program.payloads("mail:moved");
    expect(others).toEqual([]);
    expect(moved).toMatchObject({ reason: "rule", ruleName: "Bills" });
    expect(moved!.items).toHaveLength(3);
    await messages.setFlags(["m1"], { flagged: true });
    expect(await messages.undoAuto(moved!.token)).toBe(true);
    expect(program.store.getMessage("m1")).toMatchObject({
      folderId: inbox.id,
      flags: { seen: false, flagged: true },
    });
    expect(await messages.undoAuto(moved!.token)).toBe(false);
  });

  it("are undone for all accounts at once", async () => {
    const { store, engine } = program;
    store.upsertAccount(anAccount("work"));
    const other = aFolder("work", "inbox");
    store.upsertFolders([other, aFolder("work", "all")]);
    store.upsertMessages([anEnvelope(other, 1, { id: "w1", subject: "Invoice" })]);
    save({ actions: [{ kind: "archive" }] });
    expect(await engine.rules.runNow()).toBe(4);
    expect(["m1", "w1"].map(placeOf)).toEqual(["me-all", "work-all"]);
    const [moved, ...others] = program.payloads("mail:moved");
    expect(others).toEqual([]);
    await engine.messages.undoAuto(moved!.token);
    expect(["m1", "w1"].map(placeOf)).toEqual([inbox.id, other.id]);
  });

  it("leave alone what was filed by hand while its text was downloaded", async () => {
    const { rules, messages } = program.engine;
    const conditions = [
      { field: "body", value: "please pay" },
      { field: "subject", value: "invoice" },
    ] as const;
    save({ match: "any", conditions: [...conditions], actions: [{ kind: "delete" }] });
    const running = rules.runNow();
    messages.move(["m1"], "me-custom");
    await running;
    expect(["m1", "m2"].map(placeOf)).toEqual(["me-custom", "me-trash"]);
  });

  it("keep the changes made before a missing folder stopped them", async () => {
    program.store.deleteFolder("me-all");
    save({ actions: [{ kind: "star" }, { kind: "archive" }] });
    await expect(program.engine.rules.runNow()).rejects.toThrow("This account has no archive folder");
    expect(program.store.getMessage("m1")!.flags.flagged).toBe(true);
    expect(program.payloads("mail:moved")).toEqual([]);
  });

  it("keep their position and creation time when saved again", () => {
    const first = save({});
    expect(first).toMatchObject({ name: "Untitled rule", position: 0 });
    const second = save({});
    expect(save({ ...second, name: "B", position: 0 })).toEqual({ ...second, name: "B" });
    program.engine.rules.reorder([second.id, first.id]);
    expect(program.engine.rules.list("me").map(({ id }) => id)).toEqual([second.id, first.id]);
  });
});
