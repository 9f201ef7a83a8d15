import type { CalendarDate } from "../records/calendar";
import { type EmbeddedZones, embeddedZoneToInstant } from "./embeddedZones";
import type { ContentLine } from "./parseICalendar";
import { WINDOWS_ZONES } from "./windowsZones";

const DAY = /^(\d{4})(\d{2})(\d{2})/;
const MOMENT = /^(\d{4})(\d{2})(\d{2})T(\d{2})(\d{2})(\d{2})?(Z)?$/;
const DURATION = /^([+-])?P(?:(\d+)W)?(?:(\d+)D)?(?:T(?:(\d+)H)?(?:(\d+)M)?(?:(\d+)S)?)?$/i;

const pad = (value: number, length = 2) => String(value).padStart(length, "0");

/** Reads a DTSTART or DTEND line; null when it names no time. */
export function readCalendarDate(
  { params, value, raw }: ContentLine,
  zones: EmbeddedZones,
): CalendarDate | null {
  const text = value.trim();
  return /^\d{8}$/.test(text) || params.get("VALUE") === "DATE"
    ? readDay(text, raw)
    : readMoment(text, params.get("TZID") ?? null, raw, zones);
}

function readDay(text: string, contentLine: string): CalendarDate | null {
  const [, year, month, day] = DAY.exec(text) ?? [];
  if (!year) return null;
  const start = new Date(Number(year), Number(month) - 1, Number(day));
  return {
    iso: start.toISOString(),
    allDay: true,
    tzid: null,
    date: `${year}-${month}-${day}`,
    raw: contentLine,
  };
}

function readMoment(
  text: string,
  zone: string | null,
  contentLine: string,
  zones: EmbeddedZones,
): CalendarDate | null {
  const fields = MOMENT.exec(text);
  if (!fields) return null;
  const [year, month, day, hours, minutes, seconds] = fields.slice(1, 7).map((field) => Number(field ?? 0));
  const wallFields = [year!, month! - 1, day!, hours!, minutes!, seconds!] as const;
  const utc = Date.UTC(...wallFields);
  if (fields[7])
    return { iso: new Date(utc).toISOString(), allDay: false, tzid: null, date: null, raw: contentLine };
  const zonedInstant =
    zone === null ? null : (wallToInstant(utc, zone) ?? embeddedZoneToInstant(zones, zone, utc));
  const instant = zonedInstant ?? new Date(...wallFields).getTime();
  return { iso: new Date(instant).toISOString(), allDay: false, tzid: zone, date: null, raw: contentLine };
}

/** The instant at which clocks in the zone show this time, given as if it were UTC; null for an unknown zone. */
function wallToInstant(wall: number, zone: string): number | null {
  const first = offsetMinutes(zone, wall);
  if (first === null) return null;
  const instant = wall - first * 60_000;
  const second = offsetMinutes(zone, instant) ?? first;
  return second === first ? instant : wall - second * 60_000;
}

const formatters = new Map<string, Intl.DateTimeFormat | null>();

/** A formatter for the local time in a zone. Null when the time-zone database doesn't know the zone. */
function formatterOf(name: string): Intl.DateTimeFormat | null {
  // Share one formatter among all spellings of a zone: each takes memory, and a mail can use a million
  // spellings.
  const zone = (Object.hasOwn(WINDOWS_ZONES, name) ? WINDOWS_ZONES[name]! : name).toLowerCase();
  let formatter = formatters.get(zone);
  if (formatter === undefined) {
    formatter = createFormatter(zone);
    formatters.set(zone, formatter);
  }
  return formatter;
}

function createFormatter(zone: string): Intl.DateTimeFormat | null {
  // Some engines accept "+05:30" as a zone and others don't; an invitation must read the same in both.
  if (/^[+-]/.test(zone)) return null;
  try {
    return new Intl.DateTimeFormat("en-US", {
      timeZone: zone,
      hourCycle: "h23",
      year: "numeric",
      month: "numeric",
      day: "numeric",
      hour: "numeric",
      minute: "numeric",
      second: "numeric",
    });
  } catch {
    return null;
  }
}

function offsetMinutes(zone: string, instant: number): number | null {
  const formatter = formatterOf(zone);
  if (!formatter) return null;
  const shown = Object.fromEntries(
    formatter.formatToParts(instant).map(({ type, value }) => [type, Number(value)]),
  );
  const wall = Date.UTC(shown.year!, shown.month! - 1, shown.day!, shown.hour!, shown.minute!, shown.second!);
  return Math.round((wall - instant) / 60_000);
}

/** The length of an iCalendar duration in milliseconds; a day is always 24 hours. */
export function readDuration(value: string): number | null {
  const fields = DURATION.exec(value.trim());
  if (!fields) return null;
  const [weeks, days, hours, minutes, seconds] = fields.slice(2).map((field) => Number(field ?? 0));
  const length = (((weeks! * 7 + days!) * 24 + hours!) * 60 + minutes!) * 60 + seconds!;
  return (fields[1] === "-" ? -length : length) * 1000;
}

const YEAR_MAX = 9999;

/** The end of an event that gives only a start and a duration; null when that date is out of range. */
export function endAfter(start: CalendarDate, durationMs: number): CalendarDate | null {
  const end = new Date(Date.parse(start.iso) + durationMs);
  const year = end.getUTCFullYear();
  if (!(year >= 0 && year <= YEAR_MAX)) return null;
  const iso = end.toISOString();
  if (!start.allDay) return { ...start, iso, date: null, raw: `DTEND:${toICalUtc(end)}` };
  const date = [pad(end.getFullYear(), 4), pad(end.getMonth() + 1), pad(end.getDate())];
  return { ...start, iso, date: date.join("-"), raw: `DTEND;VALUE=DATE:${date.join("")}` };
}

export function toICalUtc(instant: Date): string {
  return instant.toISOString().replace(/[-:]|\.\d+/g, "");
}
