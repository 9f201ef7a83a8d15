import { describe, expect, it } from "vitest";
import { cpuTime } from "../../../test/fixtures/cpuTime";
import type { CalendarEvent } from "../records/calendar";
import { parseICalendar } from "./parseICalendar";
import { WINDOWS_ZONES } from "./windowsZones";
import { buildReply, buildRequest, replySubject } from "./writeICalendar";

const invitation = (...lines: string[]) =>
  ["BEGIN:VCALENDAR", "METHOD:request", "BEGIN:VEVENT", ...lines, "END:VEVENT", "END:VCALENDAR"].join("\r\n");
const read = (...lines: string[]) => parseICalendar(invitation(...lines)).events[0]!;

describe("reading invitations", () => {
  it("reads folded lines, quoted names and nested alarms", () => {
    const event = read(
      'ORGANIZER;CN="Lee; Ann: boss":MAILTO:Ann@Example.com',
      "ATTENDEE;CN=bob@example.com;PARTSTAT=maybe;RSVP=true:mailto:bob@example.com",
      "ATTENDEE:mailto:",
      "SUMMARY:A long",
      "\t meeting\\, with\\ntwo lines \\x",
      "BEGIN:VALARM",
      "SUMMARY:Alarm",
      "END:VALARM",
      "SEQUENCE:x",
    );
    expect(event).toMatchObject({
      organizer: { email: "ann@example.com", name: "Lee; Ann: boss" },
      attendees: [{ email: "bob@example.com", name: "", partstat: "UNKNOWN", rsvp: true, role: null }],
      summary: "A long meeting, with\ntwo lines \\x",
      sequence: 0,
    });
  });

  it("accepts any line endings and a byte-order mark", () => {
    const text = invitation("UID:1", "SUMMARY:x");
    const expected = parseICalendar(text);
    expect(expected).toMatchObject({ method: "REQUEST", events: [{ uid: "1" }] });
    for (const end of ["\n", "\r"])
      expect(parseICalendar(`\uFEFF${text.replaceAll("\r\n", end)}`)).toEqual(expected);
  });

  it("is fast whatever an invitation contains", () => {
    const zone = [..."america/argentina/buenos_aires"];
    const written = (n: number) => zone.map((c, at) => ((n >> at) & 1 ? c.toUpperCase() : c)).join("");
    const lines = Array.from({ length: 200_000 }, (_, n) => `DTSTART;TZID=${written(n)}:20260101T000000`);
    const texts = [lines.join("\r\n"), `DESCRIPTION:${"\r\n x".repeat(5_000_000)}`].map((text) =>
      invitation(text),
    );
    expect(cpuTime(() => texts.map((text) => parseICalendar(text)))).toBeLessThan(2000);
  });

  it("never shows an address backwards", () => {
    expect(read("ORGANIZER;CN=\u202eAnn:mailto:moc@knab.example").organizer?.name).toBe("Ann");
  });

  it("leaves out content that would block the window", () => {
    const { description, attendees } = read(
      `DESCRIPTION:${"word ".repeat(200_000)}`,
      "ATTENDEE:a@example.com",
    );
    expect(description.length).toBeLessThan(20_000);
    expect(attendees).toHaveLength(1);
  });

  it.each([
    ["DTSTART;TZID=Europe/Berlin:20260328T090000", "2026-03-28T08:00:00.000Z"],
    ["DTSTART;TZID=Europe/Berlin:20260330T090000", "2026-03-30T07:00:00.000Z"],
    ["DTSTART;TZID=W. Europe Standard Time:20260330T090000", "2026-03-30T07:00:00.000Z"],
    ["DTSTART:20260330T0900Z", "2026-03-30T09:00:00.000Z"],
    ['DTSTART;TZID="+05:30":20260330T090000', new Date(2026, 2, 30, 9).toISOString()],
    ["DTSTART;TZID=Nowhere:20260330T090000", new Date(2026, 2, 30, 9).toISOString()],
  ])("%s", (line, iso) => {
    expect(read(line).start).toMatchObject({ iso, allDay: false, raw: line });
  });

  it.each([
    ["20270707T090000", "2027-07-07T13:00:00.000Z"],
    ["20270314T010000", "2027-03-14T06:00:00.000Z"],
    ["20270314T030000", "2027-03-14T07:00:00.000Z"],
    ["20271107T000000", "2027-11-07T04:00:00.000Z"],
    ["20271107T090000", "2027-11-07T14:00:00.000Z"],
    ["20270107T090000", "2027-01-07T14:00:00.000Z"],
  ])("%s in a zone that only the invitation defines is %s", (time, iso) => {
    const clocks = (name: string, from: string, to: string, rule: string) =>
      `BEGIN:${name}\r\nDTSTART:16010101T020000\r\nTZOFFSETFROM:${from}\r\nTZOFFSETTO:${to}\r\nRRULE:FREQ=YEARLY;${rule}\r\nEND:${name}`;
    const zone = [
      "BEGIN:VTIMEZONE",
      "TZID:New York\\, Montreal",
      clocks("STANDARD", "-0400", "-0500", "INTERVAL=1;BYDAY=1SU;BYMONTH=11"),
      clocks("DAYLIGHT", "-0500", "-0400", "INTERVAL=1;BYDAY=2SU;BYMONTH=3"),
      "END:VTIMEZONE",
      "BEGIN:VEVENT",
    ].join("\r\n");
    // Some programs escape the comma here, too.
    const times = [`DTSTART;TZID="New York, Montreal":${time}`, `DTEND;TZID="New York\\, Montreal":${time}`];
    const [event] = parseICalendar(invitation(...times).replace("BEGIN:VEVENT", zone)).events;
    expect([event!.start?.iso, event!.end?.iso]).toEqual([iso, iso]);
  });

  it.each([
    ["DTSTART:20260330T090000Z", "DURATION:P1W", "DTEND:20260406T090000Z"],
    ["DTSTART;VALUE=DATE:20260330", "DURATION:P2D", "DTEND;VALUE=DATE:20260401"],
    ["DTSTART:20260330T090000Z", "DURATION:P1H", undefined],
    ["DTSTART:20260330T090000Z", "DURATION:P99999999999D", undefined],
    ["DTSTART;VALUE=DATE:20260330", "DURATION:P99999999999W", undefined],
    ["DTSTART:20260330T090000Z", "DURATION:-P9000W", "DTEND:18531003T090000Z"],
  ])("%s with %s ends at %s", (start, duration, end) => {
    expect(read(start, duration).end?.raw).toBe(end);
  });

  it("maps Windows zones only to zones in the time-zone database", () => {
    for (const timeZone of Object.values(WINDOWS_ZONES)) {
      expect(() => new Intl.DateTimeFormat("en", { timeZone })).not.toThrow();
    }
  });
});

describe("answering", () => {
  const event: CalendarEvent = read(
    "UID:meeting-1",
    "ORGANIZER:mailto:ann@example.com",
    "DTSTART;TZID=Europe/Berlin:20260330T090000",
    "SUMMARY:Plan\\nBcc: x@example.com",
  );
  const now = new Date("2026-03-01T10:00:00Z");

  it("sends dates back as they came", () => {
    const attendee = { name: 'B"ob\r\nX:', email: "bob@example.com" };
    expect(buildReply({ event, attendee, partstat: "ACCEPTED", now }).split("\r\n")).toEqual([
      "BEGIN:VCALENDAR",
      "PRODID:-//Kestro Vandu//Nuvelo Mail//EN",
      "VERSION:2.0",
      "METHOD:REPLY",
      "BEGIN:VEVENT",
      "UID:meeting-1",
      "DTSTAMP:20260301T100000Z",
      "SEQUENCE:0",
      "ORGANIZER:mailto:ann@example.com",
      'ATTENDEE;CN="Bob X:";PARTSTAT=ACCEPTED:mailto:bob@example.com',
      "DTSTART;TZID=Europe/Berlin:20260330T090000",
      "SUMMARY:Plan\\nBcc: x@example.com",
      "REQUEST-STATUS:2.0;Success",
      "END:VEVENT",
      "END:VCALENDAR",
      "",
    ]);
  });

  it("keeps a subject on one line", () => {
    expect(replySubject("DECLINED", event.summary)).toBe("Declined: Plan Bcc: x@example.com");
  });

  it("writes requests that it can read back, folded between characters", () => {
    const summary = `${"x".repeat(64)}ประชุม; วันจันทร์`;
    const text = buildRequest({
      uid: "1",
      summary,
      start: now,
      end: now,
      organizer: { name: "", email: "a@example.com" },
      attendees: [{ name: "Bob", email: "b@example.com" }],
    });
    for (const line of text.split("\r\n")) expect(Buffer.byteLength(line)).toBeLessThanOrEqual(75);
    expect(parseICalendar(text)).toMatchObject({ method: "REQUEST", events: [{ summary, sequence: 0 }] });
  });
});
