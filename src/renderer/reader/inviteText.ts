import { base64 } from "../../bridge/base64";
import type { CalendarDate } from "../../common/records/calendar";
import { HOUR_MS } from "../../common/time";
import { formatDate, formatUtcDate, sameDay, toInputValue } from "../format/dates";
import type { Translate } from "../i18n/useT";

/** The text inside an attachment's data URL; damaged bytes become replacement characters. */
export const dataUrlToText = (url: string): string =>
  new TextDecoder().decode(base64.decode(url.slice(url.indexOf(",") + 1)));

const DAY: Intl.DateTimeFormatOptions = { weekday: "short", year: "numeric", month: "short", day: "numeric" };
const TIME: Intl.DateTimeFormatOptions = { hour: "numeric", minute: "2-digit" };

const dayText = (date: Date) => formatDate(date, DAY);
const timeText = (date: Date) => formatDate(date, TIME);

/** An all-day date means the same day everywhere, so it is read as a local one. */
function toLocalDate({ date, iso }: CalendarDate): Date {
  return date ? new Date(`${date}T00:00:00`) : new Date(iso);
}

/** An event's date and time in words, such as "Thu, Mar 5, 2026 · All day". */
export function formatWhen(start: CalendarDate | null, end: CalendarDate | null, t: Translate): string {
  if (!start) return t("invite.noTime");
  const from = toLocalDate(start);
  const to = end && toLocalDate(end);
  if (start.allDay) {
    const last = new Date(to ?? from);
    if (to) last.setDate(last.getDate() - 1);
    const days = last > from && !sameDay(last, from) ? `${dayText(from)} – ${dayText(last)}` : dayText(from);
    return `${days} · ${t("invite.allDay")}`;
  }
  if (!to) return `${dayText(from)} · ${timeText(from)}`;
  if (sameDay(from, to)) return `${dayText(from)} · ${timeText(from)} – ${timeText(to)}`;
  return `${dayText(from)} ${timeText(from)} – ${dayText(to)} ${timeText(to)}`;
}

/**
 * The time in the zone where it was written, as if it were UTC. Calendar programs use arbitrary zone names, so it is read
 * from the raw property.
 */
function writtenTime(start: CalendarDate | null): Date | null {
  const [, year, month, day, hours, minutes] =
    /(\d{4})(\d\d)(\d\d)T(\d\d)(\d\d)\d*Z?\s*$/.exec(start?.raw ?? "") ?? [];
  return year ? new Date(`${year}-${month}-${day}T${hours}:${minutes}Z`) : null;
}

/** The time zone an event was written in, with the time there when it differs from the local one. */
export function eventZoneText(start: CalendarDate | null): string {
  const timeInZone = writtenTime(start);
  if (!start?.tzid || !timeInZone) return "";
  const formatInZone = (shape: Intl.DateTimeFormatOptions) => formatUtcDate(timeInZone, shape);
  const localTime = new Date(start.iso);
  const isOtherDay = formatInZone(DAY) !== dayText(localTime);
  if (!isOtherDay && formatInZone(TIME) === timeText(localTime)) return start.tzid;
  return `${formatInZone(isOtherDay ? { ...TIME, weekday: "short" } : TIME)} ${start.tzid}`;
}

const UNITS: Record<string, [string, string]> = {
  DAILY: ["Daily", "days"],
  WEEKLY: ["Weekly", "weeks"],
  MONTHLY: ["Monthly", "months"],
  YEARLY: ["Yearly", "years"],
};
const WEEKDAYS = ["Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"];

/** The days of a weekly series, such as "MO,WE", as they are here: they can differ from those of the organizer. */
function localWeekdays(days: string, start: CalendarDate | null): string {
  const written = writtenTime(start);
  const shift = start && written ? new Date(start.iso).getDay() - written.getUTCDay() : 0;
  const names = days.split(",").map((day) => {
    const code = day.trim().replace(/^[+-]?\d+/, "");
    const index = WEEKDAYS.findIndex((name) => name.slice(0, 2).toUpperCase() === code.toUpperCase());
    return index < 0 ? code : WEEKDAYS[(index + shift + 7) % 7];
  });
  return names.join(", ");
}

/** The last day of a series. It usually ends at midnight in its own zone, which can be the next day elsewhere. */
function lastDay(until: string, start: CalendarDate | null): string {
  const [, year, month, day, hours, minutes] =
    /^(\d{4})(\d{2})(\d{2})(?:T(\d{2})(\d{2})\d{2}Z)?/.exec(until) ?? [];
  if (!year) return "";
  if (!hours || !start || start.allDay) return `${year}-${month}-${day}`;
  const end = Date.UTC(Number(year), Number(month) - 1, Number(day), Number(hours), Number(minutes));
  const first = new Date(start.iso);
  const last = new Date(end);
  last.setHours(first.getHours(), first.getMinutes());
  // A change to summer time may have shifted it by an hour.
  if (last.getTime() > end + HOUR_MS) last.setDate(last.getDate() - 1);
  return toInputValue(last).slice(0, 10);
}

/** A recurrence rule in words; one that is not understood stays as written. */
export function describeRRule(rrule: string, start: CalendarDate | null = null): string {
  const rule = new Map<string, string>();
  for (const pair of rrule.split(";")) {
    const [name, value] = pair.split("=");
    if (name?.trim() && value?.trim()) rule.set(name.trim().toUpperCase(), value.trim());
  }
  const frequency = rule.get("FREQ")?.toUpperCase() ?? "";
  const unit = Object.hasOwn(UNITS, frequency) ? UNITS[frequency] : undefined;
  if (!unit) return rrule;

  const interval = Number(rule.get("INTERVAL") ?? 1);
  let text = interval > 1 ? `Every ${interval} ${unit[1]}` : unit[0];
  const days = frequency === "WEEKLY" && rule.get("BYDAY");
  if (days) text += ` on ${localWeekdays(days, start)}`;
  const count = rule.get("COUNT");
  const until = lastDay(rule.get("UNTIL") ?? "", start);
  if (count) text += `, ${count} times`;
  else if (until) text += ` until ${until}`;
  return text;
}
