import { expect, test } from "vitest";
import { aMailStore } from "../../../test/fixtures/mailStore";
import type { DeleteDraftPayload } from "../../common/records/outbox";
import { dropUnfinished } from "./outbox";

const payload = (remoteDraftId: string): DeleteDraftPayload => ({ kind: "deleteDraft", remoteDraftId });
const stored = ({ db }: ReturnType<typeof aMailStore>) => db.db.prepare("SELECT * FROM outbox").all().length;

test("operations queued together count together, or not at all", async () => {
  const store = aMailStore();
  const { db } = store;
  const queued = db.enqueueTogether("me", [payload("1"), payload("2")], () => {
    db.setKv("left", true);
  });
  db.enqueue("me", "deleteDraft", payload("between"));
  db.outboxIndex.forget();
  expect(db.countOutbox()).toBe(1);
  await queued;
  expect(db.countOutbox()).toBe(3);

  const refused = () => {
    throw new Error("no");
  };
  await expect(db.enqueueTogether("me", [payload("3")], refused)).rejects.toThrow("no");
  expect([db.countOutbox(), stored(store)]).toEqual([3, 3]);
});

test("a program that ends while it queues has queued nothing", () => {
  const store = aMailStore();
  void store.db.enqueueTogether("me", [payload("1"), payload("2")], () => {});
  expect(stored(store)).toBe(1);
  dropUnfinished(store.db);
  expect([store.db.countOutbox(), stored(store)]).toEqual([0, 0]);
});
