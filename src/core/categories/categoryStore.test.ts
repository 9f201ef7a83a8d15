import { expect, test } from "vitest";
import { aMailStore } from "../../../test/fixtures/mailStore";
import { anEnvelope } from "../../../test/fixtures/records";
import { CategoryStore } from "./categoryStore";
import { senderKey } from "./senderKey";

const news = { categoryHints: { headers: { precedence: "bulk" } } };
const from = (email: string) => ({ from: { name: "", email } });

function aStoreWithNews(...senders: string[]) {
  const { db, folders } = aMailStore();
  const mails = senders.map((email, i) => anEnvelope(folders.inbox, i + 1, { ...news, ...from(email) }));
  db.upsertMessages(mails);
  const tab = (i: number) => {
    const row = db.db.prepare("SELECT category, category_src FROM messages WHERE id = ?").get(mails[i]?.id);
    return Object.values(row as object).join(" ");
  };
  return { db, folders, tab, ids: mails.map((mail) => mail.id) };
}

test("sender keys are addresses or whole domains", () => {
  const typed = ["Ann <A@x.org>", "@X.org", "@x", "@a_b.org", "nobody"];
  expect(typed.map(senderKey)).toEqual(["a@x.org", "@x.org", null, null, null]);
});

test("an override covers its address or domain, the address first, and removing it sorts the mail again", async () => {
  const { db, folders, tab } = aStoreWithNews("a@x.org", "b@X.org", "c@sub.x.org", "d@yx.org");
  expect(await db.cats.setOverride("@x.org", "social")).toBe(2);
  expect(await db.cats.setOverride("a@x.org", "updates")).toBe(1);
  expect([0, 1, 2, 3].map(tab)).toEqual([
    "updates sender",
    "social sender",
    "promotions auto",
    "promotions auto",
  ]);
  await expect(db.cats.setOverride("@x", "social")).rejects.toThrow("invalid sender");

  const later = anEnvelope(folders.inbox, 9, from("a@x.org"));
  db.upsertMessages([later]);
  expect(db.getMessage(later.id)?.category).toBe("updates");

  expect(await db.cats.removeOverride("@x.org")).toBe(3);
  expect([0, 1].map(tab)).toEqual(["updates sender", "primary guess"]);
});

test("writing to someone brings their mail back to primary, except what the user placed", () => {
  const { db, folders, tab, ids } = aStoreWithNews("a@x.org", "a@x.org", "b@x.org");
  db.cats.move([ids[1] ?? ""], "forums");
  db.upsertMessages([anEnvelope(folders.sent, 1, { to: [{ name: "", email: "A@x.org" }] })]);
  expect([0, 1, 2].map(tab)).toEqual(["primary auto", "forums user", "promotions auto"]);
  expect(db.cats.isCorrespondent("a@x.org")).toBe(true);
});

test("correspondents are read from sent mail, all at once or in steps", async () => {
  const { db, folders } = aMailStore();
  const to = (uid: number) => [{ name: "", email: `P${uid}@x.org` }];
  db.upsertMessages(Array.from({ length: 1001 }, (_, uid) => anEnvelope(folders.sent, uid, { cc: to(uid) })));
  db.upsertMessages([anEnvelope(folders.inbox, 1, { to: to(5000) })]);
  const [warmed, cold] = [new CategoryStore(db), new CategoryStore(db)];
  await warmed.warmUp();
  for (const cats of [warmed, cold]) {
    const known = [0, 1000, 5000].map((uid) => cats.isCorrespondent(`p${uid}@x.org`));
    expect(known).toEqual([true, true, false]);
  }
});

test("a move can be undone exactly, and headers refine only a guess", () => {
  const { db, tab, ids } = aStoreWithNews("a@x.org");
  const id = ids[0] ?? "";
  db.db.prepare("UPDATE messages SET category = '', category_src = ''").run();
  const moved = db.cats.move([id, "gone"], "social", "rule");
  expect(moved).toEqual([{ id, category: "", source: "" }]);
  db.cats.refineWithHeaders(id, { precedence: "bulk" });
  expect(tab(0)).toBe("social rule");
  db.cats.restore(moved);
  expect(db.cats.pendingCount()).toBe(1);
  db.cats.refineWithHeaders(id, { precedence: "bulk" });
  expect(tab(0)).toBe("promotions auto");
});

test("hidden tabs and undecided mail count as primary, snoozed mail does not count", () => {
  const { db, folders, ids } = aStoreWithNews("a@x.org", "b@x.org", "c@x.org", "d@x.org");
  const [promotion, social = "", undecided, asleep] = ids;
  db.cats.move([social], "social");
  db.db.prepare("UPDATE messages SET category = '' WHERE id = ?").run(undecided);
  db.db
    .prepare("INSERT INTO snoozes VALUES (?, 'me', ?, '2099', '2024', NULL)")
    .run(asleep, folders.inbox.id);
  expect(promotion).toBeDefined();
  const counts = { primary: 2, promotions: 1, social: 0, updates: 0, forums: 0 };
  expect(db.cats.counts({ shown: ["primary", "promotions"] })).toEqual(counts);
  expect(db.cats.counts({ accountId: "me" })).toEqual({ ...counts, primary: 1, social: 1 });
  expect(db.cats.counts({ folderId: folders.trash.id })).toEqual({ ...counts, primary: 0, promotions: 0 });
});
