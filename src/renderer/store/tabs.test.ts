import { expect, test } from "vitest";
import type { Folder } from "../../common/records/accounts";
import { DEFAULT_SETTINGS, type InboxTabSettings } from "../../common/records/settings";
import { categoriesForTab, commonSender, rowTabTag, sortSummary, tabOf, tabScope, tabStrip } from "./tabs";

const settings = (inbox: Partial<InboxTabSettings> = {}) => ({
  inbox: { ...DEFAULT_SETTINGS.inbox, ...inbox },
});

test("Primary includes the categories that have no tab of their own", () => {
  expect(tabStrip(settings())).toEqual(["all", "primary", "promotions", "social", "updates"]);
  expect(categoriesForTab("primary", settings())).toEqual(["primary", "forums"]);
  expect(tabOf("forums", settings())).toBe("primary");
  expect(rowTabTag("forums", "all", settings())).toBeNull();
  expect(rowTabTag("social", "all", settings())).toBe("social");
});

test("a single tab needs no strip and lists everything", () => {
  const only = settings({ categories: [] });
  expect(tabStrip(only)).toEqual([]);
  expect(categoriesForTab("primary", only)).toHaveLength(5);
});

test("tabs belong to inboxes", () => {
  const folders = {
    a: [
      { id: "i", role: "inbox" },
      { id: "x", role: "archive" },
    ] as Folder[],
  };
  expect(tabScope({ kind: "role", role: "inbox" }, folders)).toEqual({});
  expect(tabScope({ kind: "folder", accountId: "a", folderId: "i" }, folders)).toEqual({
    accountId: "a",
    folderId: "i",
  });
  expect(tabScope({ kind: "folder", accountId: "a", folderId: "x" }, folders)).toBeNull();
});

test("a common sender is found whatever the spelling; a row without a sender has none in common", () => {
  const from = (email: string) => ({ from: { name: "", email } });
  expect(commonSender([from(" Jane@x.co"), from("jane@X.co ")])).toBe("jane@x.co");
  expect(commonSender([from("jane@x.co"), { from: null }])).toBeNull();
  expect(commonSender([])).toBeNull();
});

test("the first sorting is summed up by tab", () => {
  const summary = {
    total: 1234,
    counts: { primary: 900, promotions: 234, social: 0, updates: 0, forums: 100 },
  };
  expect(sortSummary(summary, settings())).toBe("Sorted 1,234 emails: 1,000 Primary, 234 Promotions");
  expect(sortSummary(summary, settings({ tabs: false }))).toBe("Sorted 1,234 emails");
});
