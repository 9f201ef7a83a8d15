import { daysBetween, formatDate, listDate } from "../format/dates";
import type { Translate } from "../i18n/useT";

interface SnoozePreset {
  id: "laterToday" | "tomorrow" | "nextWeek";
  until: Date;
}

function morningInDays(now: Date, days: number): Date {
  const date = new Date(now);
  date.setDate(date.getDate() + days);
  date.setHours(8, 0, 0, 0);
  return date;
}

export const tomorrowMorning = (now: Date) => morningInDays(now, 1);

const nextWeekMorning = (now: Date) => morningInDays(now, (8 - now.getDay()) % 7 || 7);

/** In three hours, or in the morning if that would be late at night. */
function laterToday(now: Date): Date {
  const later = new Date(now);
  later.setHours(now.getHours() + 3, 0, 0, 0);
  return later.getHours() > 22 || later.getDate() !== now.getDate() ? tomorrowMorning(now) : later;
}

export function snoozePresets(now: Date): SnoozePreset[] {
  return [
    { id: "laterToday", until: laterToday(now) },
    { id: "tomorrow", until: tomorrowMorning(now) },
    { id: "nextWeek", until: nextWeekMorning(now) },
  ];
}

/** A future date and time in full, for places that have room for it. */
export function formatSnoozeTime(until: Date): string {
  return formatDate(until, {
    weekday: "short",
    month: "short",
    day: "numeric",
    hour: "numeric",
    minute: "2-digit",
  });
}

/** When a snoozed message comes back or a scheduled letter is sent, in the short form for a row. */
export function snoozeLabel(iso: string, t: Translate, now = new Date()): string {
  const until = new Date(iso);
  const time = formatDate(until, { hour: "numeric", minute: "2-digit" });
  const days = daysBetween(now, until);
  if (days === 0) return t("snooze.today", { time });
  if (days === 1) return t("snooze.tomorrow", { time });
  if (days > 1 && days < 7) return `${formatDate(until, { weekday: "short" })} ${time}`;
  return `${listDate(iso)} ${time}`;
}
