import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { TestEngine } from "../../../test/fixtures/engine";
import { engineWithMail, inbox } from "../../../test/fixtures/engineWithMail";

let program: TestEngine;

beforeEach(() => {
  program = engineWithMail();
});
afterEach(() => program.close());

describe("snoozing", () => {
  const until = (id: string) => program.store.getSnooze(id)?.until;

  it("restores the previous snooze when undone", async () => {
    const { snooze, messages } = program.engine;
    snooze.set(["m1"], "2098-01-01T00:00:00Z");
    snooze.set(["m1", "m2"], "2099-01-01T00:00:00Z");
    expect(messages.list({ folderId: inbox.id })).toHaveLength(1);
    await messages.undo();
    expect([until("m1"), until("m2")]).toEqual(["2098-01-01T00:00:00.000Z", undefined]);
    await expect(snooze.set(["m1"], "soon")).rejects.toThrow("Invalid snooze time");
  });

  it("ends with one notification for each account", () => {
    const { snooze, context } = program.engine;
    snooze.set(["m1", "m2"], "2020-01-01T00:00:00Z");
    context.notifyServices("tick");
    context.notifyServices("tick");
    expect(program.payloads("snooze:woke")).toMatchObject([{ accountId: "me", messages: [{}, {}] }]);
    expect(program.notifications).toMatchObject([{ title: "2 snoozed messages are back" }]);
  });

  it("is tried again when the disk was full", () => {
    const { snooze, context } = program.engine;
    vi.spyOn(console, "error").mockImplementation(() => {});
    snooze.set(["m1"], "2020-01-01T00:00:00Z");
    vi.spyOn(program.store, "enqueue").mockImplementationOnce(() => {
      throw new Error("database or disk is full");
    });
    context.notifyServices("tick");
    expect(program.notifications).toEqual([]);
    context.notifyServices("tick");
    expect(program.notifications).toMatchObject([{ title: "Snoozed message is back" }]);
  });
});
