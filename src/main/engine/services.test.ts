import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { eventually, TestEngine } from "../../../test/fixtures/engine";
import { aFolder, anAccount, anEnvelope } from "../../../test/fixtures/mailStore";
import type { FolderRole } from "../../common/records/accounts";
import type { BulkOp, BulkScope } from "../../common/records/bulk";
import type { Rule } from "../../common/records/rules";

let program: TestEngine;
const inbox = aFolder("me", "inbox");
const placeOf = (id: string) => program.store.getMessage(id)?.folderId;
const seen = (id: string) => program.store.getMessage(id)?.flags.seen;

beforeEach(() => {
  program = new TestEngine();
  const { store } = program;
  store.upsertAccount(anAccount("me"));
  const roles: FolderRole[] = ["inbox", "trash", "spam", "sent", "all", "custom"];
  store.upsertFolders(roles.map((role) => aFolder("me", role)));
  store.upsertMessages(
    [1, 2, 3].map((uid) =>
      anEnvelope(inbox, uid, {
        id: `m${uid}`,
        subject: `Invoice ${uid}`,
        from: { name: "Shop", email: `shop${uid}@bad.example` },
      }),
    ),
  );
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

  it("run on the inbox when asked, and what they did can be taken back", async () => {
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
    expect(await messages.undoAuto(moved!.token)).toBe(true);
    expect(placeOf("m1")).toBe(inbox.id);
    expect(await messages.undoAuto(moved!.token)).toBe(false);
  });

  it("keep what they did before a folder was missing", async () => {
    program.store.deleteFolder("me-all");
    save({ actions: [{ kind: "star" }, { kind: "archive" }] });
    await expect(program.engine.rules.runNow()).rejects.toThrow("This account has no archive folder");
    expect(program.store.getMessage("m1")!.flags.flagged).toBe(true);
    expect(program.payloads("mail:moved")).toEqual([]);
  });

  it("keep their place and their age when saved again", () => {
    const first = save({});
    expect(first).toMatchObject({ name: "Untitled rule", position: 0 });
    const second = save({});
    expect(save({ ...second, name: "B", position: 0 })).toEqual({ ...second, name: "B" });
    program.engine.rules.reorder([second.id, first.id]);
    expect(program.engine.rules.list("me").map(({ id }) => id)).toEqual([second.id, first.id]);
  });
});

describe("snoozing", () => {
  const until = (id: string) => program.store.getSnooze(id)?.until;

  it("undone, brings back the sleep from before", async () => {
    const { snooze, messages } = program.engine;
    snooze.set(["m1"], "2098-01-01T00:00:00Z");
    snooze.set(["m1", "m2"], "2099-01-01T00:00:00Z");
    expect(messages.list({ folderId: inbox.id })).toHaveLength(1);
    await messages.undo();
    expect([until("m1"), until("m2")]).toEqual(["2098-01-01T00:00:00.000Z", undefined]);
    expect(() => snooze.set(["m1"], "soon")).toThrow("Invalid snooze time");
  });

  it("ends with one notice for each account", () => {
    const { snooze, context } = program.engine;
    snooze.set(["m1", "m2"], "2020-01-01T00:00:00Z");
    context.tell("tick");
    context.tell("tick");
    expect(program.payloads("snooze:woke")).toMatchObject([{ accountId: "me", messages: [{}, {}] }]);
    expect(program.notifications).toMatchObject([{ title: "2 snoozed messages are back" }]);
  });
});

it("templates have both forms of their text", () => {
  const { templates } = program.engine;
  const empty = { id: "", accountId: null, name: "", subject: "", quick: false, position: 9, updatedAt: "" };
  const saved = templates.save({ ...empty, html: "", text: "See https://x.example now" });
  expect(saved).toMatchObject({ name: "Untitled template", position: 0 });
  expect(saved.html).toContain('<a href="https://x.example">');
  expect(templates.save({ ...saved, text: "", html: "<p>Hello <b>you</b></p>", position: 5 })).toMatchObject({
    text: "Hello you",
    position: 0,
  });
});

describe("blocking", () => {
  const shop = { email: "Shop1+news@bad.example", name: " Shop " };

  it("tells beforehand what it would do", () => {
    const { blocking } = program.engine;
    expect(blocking.preview([shop, shop, { email: "me@example.org", name: "" }])).toEqual({
      senders: [{ email: "shop1@bad.example", name: "Shop" }],
      existing: 1,
      domain: { domain: "bad.example", existing: 3 },
    });
  });

  it("takes along the mail that is here, and brings it back", async () => {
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

describe("tabs and labels", () => {
  it("go back to what they were", async () => {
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
    expect(() => categories.move(["m1"], "junk" as "social")).toThrow("unknown category");
  });

  it("tell of inbox mail that its body has put elsewhere", async () => {
    const { context, messages } = program.engine;
    program.store.moveMessages(["m2"], "me-all");
    const change = { from: "primary", to: "updates" } as const;
    context.tell("tabsDecidedAgain", "me", [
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

describe("bulk actions", () => {
  const everything: BulkScope = { kind: "folder", folderId: inbox.id };

  const run = async (scope: BulkScope, op: BulkOp) => {
    const { bulk } = program.engine;
    const { token } = await bulk.count(scope);
    const { jobId } = await bulk.run(token, op);
    return eventually(() =>
      program.payloads("bulk:progress").find((event) => event.jobId === jobId && event.phase === "done"),
    );
  };

  it("undo gives every message its own state back", async () => {
    program.engine.messages.setFlags(["m1"], { seen: true });
    expect(await run(everything, { kind: "read" })).toMatchObject({ done: 3, total: 3, failed: 0 });
    expect([seen("m1"), seen("m2")]).toEqual([true, true]);
    await program.engine.messages.undo();
    expect([seen("m1"), seen("m2")]).toEqual([true, false]);
    expect(program.payloads("bulk:progress").at(-1)).toMatchObject({ phase: "undone" });
  });

  it("count each message once on its way back", async () => {
    await run(everything, { kind: "trash" });
    expect(placeOf("m1")).toBe("me-trash");
    await program.engine.messages.undo();
    expect(placeOf("m1")).toBe(inbox.id);
    expect(program.payloads("bulk:progress").at(-1)).toMatchObject({ phase: "undone", done: 3, total: 3 });
  });

  it("reach what a search finds, and count what has nowhere to go", async () => {
    program.store.deleteFolder("me-spam");
    const found: BulkScope = { kind: "search", query: "invoice" };
    expect(await run(found, { kind: "spam" })).toMatchObject({ done: 3, failed: 3 });
    expect(await run(found, { kind: "archive" })).toMatchObject({ done: 3, failed: 0 });
    expect(placeOf("m3")).toBe("me-all");
  });

  it("take one selection once, one job at a time", async () => {
    const { bulk } = program.engine;
    const { token } = await bulk.count(everything);
    const other = await bulk.count(everything);
    await bulk.run(token, { kind: "star" });
    expect(() => bulk.run(other.token, { kind: "star" })).toThrow("another bulk action is still running");
    await eventually(() => program.payloads("bulk:progress").some(({ phase }) => phase === "done"));
    expect(() => bulk.run(token, { kind: "star" })).toThrow("the selection is out of date");
  });
});

describe("first sorting", () => {
  it("leaves the person's choices alone and is not done twice", async () => {
    program.store.cats.move(["m1"], "social", "user");
    program.store.cats.move(["m2", "m3"], "forums", "guess");
    program.engine.startAll();
    const [done] = await eventually(() => {
      const states = program.payloads("sorting:status").filter(({ phase }) => phase === "done");
      return states.length > 0 && states;
    });
    expect(done!.summary).toMatchObject({ total: 3, counts: { social: 1, forums: 0 } });
    expect(done!.screen).toBe(false);

    await program.engine.stopAll();
    const { folder } = program;
    program.store.close();
    program = new TestEngine({ folder });
    program.engine.startAll();
    expect(program.payloads("sorting:status")).toEqual([]);
  });
});
