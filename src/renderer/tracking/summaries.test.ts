import { expect, it, vi } from "vitest";
import { translate } from "../../common/i18n/translate";
import type { TrackedMessage, TrackedRecipient, TrackingEvent } from "../../common/records/tracking";
import type { Translate } from "../i18n/useT";
import { recipientWords, tickLabel, tickSummary, tickTooltip } from "./summaries";
import { collapse, hiddenCount, messageTimeline, shortLink, visibleEntries } from "./timeline";

const t: Translate = (key, ...values) => translate("en", key, ...values);
vi.mock("../format/dates", () => {
  const time = (at: string) => at.slice(11, 16);
  return { listDate: time, relativeTime: time };
});

const event = (id: string, at: string, part: Partial<TrackingEvent> = {}): TrackingEvent => ({
  id,
  recipientToken: "",
  kind: "pixel",
  at: `2026-05-04T${at}:00.000Z`,
  approxLocation: null,
  deviceClass: "desktop",
  isScanner: false,
  secondsSinceDelivery: null,
  userAgent: null,
  linkUrl: null,
  ...part,
});
const recipient = (
  email: string,
  status: TrackedRecipient["status"],
  ...events: TrackingEvent[]
): TrackedRecipient => ({ token: email, email, status, confidence: "none", bestEventAt: null, events });
const tracked = (...recipients: TrackedRecipient[]) =>
  ({ id: "m", subject: "Offer", sentAt: "2026-05-04T08:00:00.000Z", recipients }) as TrackedMessage;

const scan = { isScanner: true };
const ann = recipient(
  "Ann@x.example",
  "read",
  event("1", "09:00", scan),
  event("2", "10:00", { secondsSinceDelivery: 30 }),
  event("3", "11:00", { kind: "click", linkUrl: "https://www.shop.example/a" }),
  event("4", "10:30", { secondsSinceDelivery: 31 }),
);
const bob = recipient("bob@x.example", "possibly_auto", event("5", "12:00", scan));
const cid = recipient("cid@x.example", "delivered");

it("sums up what is known of a message", () => {
  const all = tracked(cid, bob, ann);
  expect(tickSummary(all)).toMatchObject({ status: "read", opens: 2 });
  expect(tickTooltip(all, t, new Map([["ann@x.example", "Ann"]])).split("\n")).toEqual([
    "Read · opened 2 times · last 11:00",
    "cid@x.example: Delivered",
    "bob@x.example: Possibly auto-opened · 1 automated hit(s) ignored",
    "Ann: Read · opened 2× · clicked 1 link · 1 automated hit(s) ignored · last 11:00",
  ]);
  const once = tracked(recipient("a@x.example", "opened", event("1", "09:00")));
  expect(tickTooltip(once, t)).toBe("Opened · opened once · last 09:00");
  expect(tickLabel(tickSummary(tracked()), t)).toBe("Delivered");
  expect(recipientWords(cid, t)).toBe("Delivered");
});

it("lists each recipient's events, latest first", () => {
  const timelines = messageTimeline(tracked(cid, bob, ann));
  expect(timelines.map((timeline) => timeline.email)).toEqual([ann.email, cid.email, bob.email]);
  expect(hiddenCount(timelines)).toBe(2);
  const [first] = timelines;
  expect(visibleEntries(first!, false).map(({ id, isEarly }) => [id, isEarly])).toEqual([
    ["3", false],
    ["4", false],
    ["2", true],
  ]);
  expect(visibleEntries(first!, true).at(-1)).toMatchObject({ id: "1", isAutomatic: true, isEarly: false });
});

it("never hides a single item", () => {
  const shown = (n: number) => collapse([..."abcdefgh"].slice(0, n), 3, false);
  expect(shown(4)).toMatchObject({ more: 0 });
  expect(shown(5)).toEqual({ shown: ["a", "b", "c"], more: 2 });
});

it("shortens links", () => {
  const cases = {
    "https://www.shop.example/": "shop.example",
    "https://shop.example:8443/a?b#c": "shop.example:8443/…",
    "https://shop.example/?q=1": "shop.example/…",
    [`not an address ${"x".repeat(25)}`]: `not an address ${"x".repeat(16)}…`,
    short: "short",
  };
  for (const [link, text] of Object.entries(cases)) expect(shortLink(link)).toBe(text);
});
