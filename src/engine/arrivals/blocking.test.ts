import { afterEach, beforeEach, describe, expect, it } from "vitest";
import type { TestEngine } from "../../../test/fixtures/engine";
import { engineWithMail, inbox } from "../../../test/fixtures/engineWithMail";

let program: TestEngine;
const placeOf = (id: string) => program.store.getMessage(id)?.folderId;

beforeEach(() => {
  program = engineWithMail();
});
afterEach(() => program.close());

describe("blocking", () => {
  const shop = { email: "Shop1+news@bad.example", name: " Shop " };

  it("previews what it would do", async () => {
    const { blocking } = program.engine;
    expect(await blocking.preview([shop, shop, { email: "me@example.org", name: "" }])).toEqual({
      senders: [{ email: "shop1@bad.example", name: "Shop" }],
      existing: 1,
      domain: { domain: "bad.example", existing: 3 },
    });
    await blocking.block({ senders: [shop], domain: false, deleteExisting: false });
    expect(await blocking.preview([shop])).toMatchObject({ existing: 0, domain: { existing: 3 } });
  });

  it("moves existing mail too, and restores it", async () => {
    const { blocking, messages } = program.engine;
    const request = { senders: [shop], domain: true, deleteExisting: true };
    expect(await blocking.block(request)).toEqual({ blocked: ["bad.example"], names: ["@bad.example"] });
    expect([placeOf("m1"), placeOf("m3")]).toEqual(["me-trash", "me-trash"]);
    expect(await blocking.block(request)).toEqual({ blocked: [], names: ["@bad.example"] });
    await messages.undo();
    expect(placeOf("m1")).toBe(inbox.id);
    expect((await blocking.list()).entries).toEqual([]);
    expect(await messages.undo()).toBe(false);
  });

  it("puts a removed block back in its place", async () => {
    const { blocking } = program.engine;
    await blocking.block({ senders: [shop], domain: false, deleteExisting: false });
    const entry = await blocking.unblock("shop1@bad.example");
    expect(await blocking.unblock("shop1@bad.example")).toBeNull();
    await blocking.restore(entry!);
    expect((await blocking.list()).entries).toEqual([{ ...entry, onServer: [] }]);
  });
});
