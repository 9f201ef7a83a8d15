import { DAY_MS } from "../time";
import type { Component } from "./parseICalendar";

/** Time zones that an invitation defines itself, as company calendars do under names that no database knows. */

/** A zone's offset from UTC during part of the year. Local times are stored as if they were UTC. */
interface Observance {
  offsetMinutes: number;
  from: number;
  /** The day on which this setting starts every year, such as the last Sunday in October. */
  yearly: { month: number; week: number; weekday: number } | null;
  until: number;
}

export type EmbeddedZones = ReadonlyMap<string, readonly Observance[]>;

const OBSERVANCES_MAX = 100;
const WEEKDAYS = ["SU", "MO", "TU", "WE", "TH", "FR", "SA"];

export function readEmbeddedZones(components: readonly Component[]): EmbeddedZones {
  const zones = new Map<string, Observance[]>();
  let observances: Observance[] = [];
  for (const component of components) {
    if (component.name === "VTIMEZONE") {
      observances = [];
      zones.set(withoutEscapes(fieldOf(component, "TZID")), observances);
    } else if (["STANDARD", "DAYLIGHT"].includes(component.name) && observances.length < OBSERVANCES_MAX) {
      const observance = readObservance(component);
      if (observance) observances.push(observance);
    }
  }
  return zones;
}

/** A zone's own name has its commas escaped; the times that refer to it usually don't. */
const withoutEscapes = (name: string) => name.replaceAll("\\", "");

const fieldOf = ({ lines }: Component, name: string) =>
  lines.find((line) => line.name === name)?.value.trim() ?? "";

function readObservance(component: Component): Observance | null {
  const [, sign, hours, minutes] = /^([+-])(\d\d)(\d\d)/.exec(fieldOf(component, "TZOFFSETTO")) ?? [];
  const from = parseTime(fieldOf(component, "DTSTART"));
  if (!sign || from === null) return null;
  const rule = fieldOf(component, "RRULE").toUpperCase();
  const first = new Date(from);
  const [, week, weekday] = /BYDAY=([+-]?\d)?([A-Z]{2})/.exec(rule) ?? [];
  return {
    offsetMinutes: Number(`${sign}1`) * (Number(hours) * 60 + Number(minutes)),
    from,
    yearly: rule
      ? {
          month: Number(/BYMONTH=(\d+)/.exec(rule)?.[1] ?? first.getUTCMonth() + 1) - 1,
          week: Number(week ?? Math.ceil(first.getUTCDate() / 7)),
          weekday: weekday ? WEEKDAYS.indexOf(weekday) : first.getUTCDay(),
        }
      : null,
    until: parseTime(/UNTIL=(\w+)/.exec(rule)?.[1] ?? "") ?? Number.POSITIVE_INFINITY,
  };
}

function parseTime(text: string): number | null {
  const [, year, month, day, hours = 0, minutes = 0] =
    /^(\d{4})(\d\d)(\d\d)(?:T(\d\d)(\d\d))?/.exec(text) ?? [];
  return year ? Date.UTC(Number(year), Number(month) - 1, Number(day), Number(hours), Number(minutes)) : null;
}

/** The instant at which clocks in the zone show this time; null for a zone that the invitation doesn't describe. */
export function embeddedZoneToInstant(zones: EmbeddedZones, zone: string, wall: number): number | null {
  let current: Observance | undefined;
  let since = Number.NEGATIVE_INFINITY;
  for (const observance of zones.get(withoutEscapes(zone)) ?? []) {
    const onset = lastOnset(observance, wall);
    if (current && onset <= since) continue;
    current = observance;
    since = onset;
  }
  return current ? wall - current.offsetMinutes * 60_000 : null;
}

/** The last time that this setting took effect, at or before `wall`. */
function lastOnset({ from, yearly, until }: Observance, wall: number): number {
  if (wall < from) return Number.NEGATIVE_INFINITY;
  if (!yearly) return from;
  // `until` is in UTC, not in local time.
  const latest = Math.min(wall, until + DAY_MS);
  const year = new Date(latest).getUTCFullYear();
  const timeOfDay = new Date(from).setUTCFullYear(1970, 0, 1);
  const yearlyOnset = [year, year - 1]
    .map((each) => dayIn(each, yearly) + timeOfDay)
    .find((onset) => onset <= latest);
  return Math.max(from, yearlyOnset ?? from);
}

function dayIn(year: number, { month, week, weekday }: NonNullable<Observance["yearly"]>): number {
  const start = Date.UTC(year, week > 0 ? month : month + 1, 1);
  const ahead = (weekday - new Date(start).getUTCDay() + 7) % 7;
  return start + (ahead + 7 * (week > 0 ? week - 1 : week)) * DAY_MS;
}
