import { expect, test } from "vitest";
import type { WhatsNewStatus } from "../../common/records/shell";
import { FEATURES, featuresByVersion, newsFor } from "./newFeatures";

const ALL = { version: "0.1.21", ids: FEATURES.map(({ id }) => id) };
const seen = (version: string, ids: string[] = []): Partial<WhatsNewStatus> => ({ seen: { version, ids } });

test.each<[string, Partial<WhatsNewStatus>, object | null, string[]]>([
  ["a newcomer", { install: "fresh" }, ALL, []],
  [
    "an old installation",
    { install: "upgrade" },
    { version: "0.1.12", ids: [] },
    ["calmerLook", "conversations", "sentRecipients", "kestroVandu", "pictureSize", "trashSpam"],
  ],
  ["some versions", seen("v0.1.17"), null, ["calmerLook", "conversations", "sentRecipients", "picturesBack"]],
  [
    "some features",
    seen("0.1.17", ["picturesBack"]),
    null,
    ["calmerLook", "conversations", "sentRecipients"],
  ],
  ["everything", seen("0.1.21"), null, []],
  ["the newest pre-release", seen("0.1.21-beta.1"), null, []],
])("the news after having seen %s", (_, status, first, rows) => {
  const found = newsFor({ suppressed: false, seen: null, install: "fresh", ...status });
  expect(found.initialSeen).toEqual(first);
  expect(found.news?.features.map(({ id }) => id) ?? []).toEqual(rows);
  if (found.news) expect(found.news.seen.version).toBe("0.1.21");
});

test("closing the first news also marks the features that didn't fit as seen", () => {
  const { news } = newsFor({ suppressed: false, seen: null, install: "upgrade" });
  expect(news!.seen).toEqual(ALL);
});

test("the whole list begins with the newest version", () => {
  const sizes = featuresByVersion().map(({ version, features }) => `${version}:${features.length}`);
  expect([sizes[0], sizes.at(-1), sizes.length]).toEqual(["0.1.21:1", "0.1.13:8", 8]);
});
