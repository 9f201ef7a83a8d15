import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { translate } from "../../common/i18n/translate";
import type { CalendarDate } from "../../common/records/calendar";
import type { Translate } from "../i18n/useT";
import { dataUrlToText, describeRRule, eventZoneText, formatWhen } from "./inviteText";

const t: Translate = (key, ...values) => translate("en", key, ...values);
beforeAll(() => void vi.stubEnv("TZ", "Asia/Bangkok"));
afterAll(() => void vi.unstubAllEnvs());

/** An instant, with the local time in the zone where it was written. */
const at = (iso: string, tzid: string | null = null, there = ""): CalendarDate => ({
  iso,
  tzid,
  allDay: false,
  date: null,
  raw: `DTSTART;TZID=${tzid}:${there}`,
});
const day = (date: string): CalendarDate => ({
  iso: `${date}T00:00:00.000Z`,
  tzid: null,
  allDay: true,
  date,
  raw: "",
});
const plain = (text: string) => text.replace(/[\u202f\u00a0]/g, " ");

it("formats a meeting's time in the user's time zone", () => {
  const start = at("2026-03-05T14:00:00Z", "America/New_York", "20260305T090000");
  const cases: [string, string][] = [
    [formatWhen(null, null, t), "Time not specified"],
    [formatWhen(start, at("2026-03-05T15:00:00Z"), t), "Thu, Mar 5, 2026 · 9:00 PM – 10:00 PM"],
    [formatWhen(start, at("2026-03-05T18:00:00Z"), t), "Thu, Mar 5, 2026 9:00 PM – Fri, Mar 6, 2026 1:00 AM"],
    [formatWhen(day("2026-03-05"), day("2026-03-06"), t), "Thu, Mar 5, 2026 · All day"],
    [formatWhen(day("2026-03-05"), day("2026-03-08"), t), "Thu, Mar 5, 2026 – Sat, Mar 7, 2026 · All day"],
    [eventZoneText(start), "9:00 AM America/New_York"],
    [eventZoneText(at("2026-03-05T23:00:00Z", "Office time", "20260305T180000")), "Thu 6:00 PM Office time"],
    [eventZoneText(at("2026-03-05T14:00:00Z", "Asia/Jakarta", "20260305T210000")), "Asia/Jakarta"],
  ];
  for (const [text, expected] of cases) expect(plain(text)).toBe(expected);
});

it("describes how a meeting repeats", () => {
  const cases = {
    "FREQ=WEEKLY;INTERVAL=2;BYDAY=MO,WE;COUNT=10": "Every 2 weeks on Mon, Wed, 10 times",
    "FREQ=MONTHLY;UNTIL=20261231T000000Z": "Monthly until 2026-12-31",
    "freq=daily;interval=x": "Daily",
    "FREQ=HOURLY;COUNT=3": "FREQ=HOURLY;COUNT=3",
  };
  for (const [rule, text] of Object.entries(cases)) expect(describeRRule(rule)).toBe(text);
  // Thursday evening in New York is Friday morning here.
  const evening = at("2026-03-05T23:00:00Z", "America/New_York", "20260305T180000");
  expect(describeRRule("FREQ=WEEKLY;BYDAY=TH,SA", evening)).toBe("Weekly on Fri, Sun");
  // Nine o'clock in New York until the end of March. The second case reflects the change to summer time.
  const start = at("2027-03-01T14:00:00Z");
  for (const until of ["20270401T035959Z", "20270331T130000Z"]) {
    expect(describeRRule(`FREQ=DAILY;UNTIL=${until}`, start)).toBe("Daily until 2027-03-31");
  }
});

it("reads text from data URLs", () => {
  expect(dataUrlToText("data:text/calendar;base64,4Lib4Lij4Liw4LiK4Li44Lih")).toBe("ประชุม");
});
