import { expect, test } from "vitest";
import { aMailStore } from "../../../test/fixtures/mailStore";
import { HOSTS, LEGACY_HOSTS } from "../../common/hosts";
import { DEFAULT_SETTINGS } from "../../common/records/settings";

const reading = (stored: unknown) => {
  const { db } = aMailStore([]);
  db.setKv("app", stored);
  return db.getSettings();
};

test("an empty store reads as the defaults", () => {
  expect(aMailStore([]).db.getSettings()).toEqual(DEFAULT_SETTINGS);
});

test.each([
  [
    { theme: "glassy-ash", glassTransparency: 140 },
    { theme: "dark", glass: true, glassTransparency: 100 },
  ],
  [{ theme: "blue" }, { theme: "system" }],
  [
    { notifications: { enabled: false } },
    { notifications: { ...DEFAULT_SETTINGS.notifications, enabled: false } },
  ],
  [
    { trackingServiceUrl: `${LEGACY_HOSTS.tracking[0]?.toUpperCase()}/` },
    { trackingServiceUrl: HOSTS.tracking },
  ],
  [{ fromTheFuture: 1 }, { fromTheFuture: 1 }],
  [
    { ai: { mode: "zm47", byok: { fallbackToZm47: true } } },
    {
      ai: {
        ...DEFAULT_SETTINGS.ai,
        mode: "nuvelo",
        byok: { ...DEFAULT_SETTINGS.ai.byok, fallbackToNuvelo: true },
      },
    },
  ],
  ["not a record", {}],
])("%j reads as %j", (stored, expected) => {
  expect(reading(stored)).toEqual({ ...DEFAULT_SETTINGS, ...expected });
});

test("a save replaces whole sub-records, and reading fills in the missing fields", () => {
  const { db } = aMailStore([]);
  db.setSettings({ locale: "th" });
  const saved = db.setSettings({ ai: { enabled: false } as never, glassTransparency: 12.6 });
  expect(saved).toMatchObject({ locale: "th", ai: { enabled: false }, glassTransparency: 13 });
  expect(db.getSettings().ai).toEqual({ ...DEFAULT_SETTINGS.ai, enabled: false });
});

test("small values: a stored null is a value, an unreadable one is not", () => {
  const { db } = aMailStore([]);
  db.setKv("a", null);
  db.db.exec("INSERT INTO settings VALUES ('b', '{')");
  expect([db.getKv("a", 1), db.getKv("b", 1), db.getKv("c", 1)]).toEqual([null, 1, 1]);
});
