import type { EmailAddress } from "../../common/records/messages";
import type {
  ReadStatus,
  TrackedMessage,
  TrackedRecipient,
  TrackingEvent,
} from "../../common/records/tracking";
import { listDate, relativeTime } from "../format/dates";
import type { Translate } from "../i18n/useT";

/** Display names by lower-case address. */
export type NamesByAddress = ReadonlyMap<string, string>;

export function toNamesByAddress(people: readonly EmailAddress[]): NamesByAddress {
  return new Map(people.filter(({ name }) => name).map(({ name, email }) => [email.toLowerCase(), name]));
}

const RANK: Record<ReadStatus, number> = { delivered: 0, possibly_auto: 1, opened: 2, read: 3 };

/** Text is never drawn in the pale colour of the automatic tick. */
export const TICK_COLOR: Record<ReadStatus, string> = {
  delivered: "var(--muted)",
  possibly_auto: "var(--track-auto)",
  opened: "var(--track-opened)",
  read: "var(--track-read)",
};

interface RecipientStats {
  opens: number;
  clicks: number;
  hasReceipt: boolean;
  /** Hits from mail scanners, which no other figure includes. */
  automated: number;
  lastAt?: string;
}

interface TickSummary {
  status: ReadStatus;
  ticks: 1 | 2;
  opens: number;
  clicks: number;
  /** The number beside the tick; set only for two or more opens. */
  count?: number;
  lastAt?: string;
}

const SEPARATOR = " · ";

function strongestStatus(statuses: readonly ReadStatus[]): ReadStatus {
  return statuses.reduce((best, next) => (RANK[next] > RANK[best] ? next : best), "delivered");
}

function overallStatus(tracked: TrackedMessage): ReadStatus {
  return strongestStatus(tracked.recipients.map((recipient) => recipient.status));
}

export function ticksFor(status: ReadStatus): 1 | 2 {
  return status === "delivered" ? 1 : 2;
}

export function statusWord(status: ReadStatus, t: Translate): string {
  return t(`tick.${status}`);
}

const later = (a: string | undefined, b: string | undefined) => (a && b ? (a > b ? a : b) : (a ?? b));

export function recipientStats({ events }: Pick<TrackedRecipient, "events">): RecipientStats {
  const humanEvents = events.filter((event) => !event.isScanner);
  const times = humanEvents.map((event) => event.at).sort();
  const count = (kind: TrackingEvent["kind"]) => humanEvents.filter((event) => event.kind === kind).length;
  return {
    opens: count("pixel"),
    clicks: count("click"),
    hasReceipt: count("mdn") > 0,
    automated: events.length - humanEvents.length,
    lastAt: times.at(-1),
  };
}

export function tickSummary(tracked: TrackedMessage): TickSummary {
  const status = overallStatus(tracked);
  const summary: TickSummary = { status, ticks: ticksFor(status), opens: 0, clicks: 0 };
  for (const recipient of tracked.recipients) {
    const stats = recipientStats(recipient);
    summary.opens += stats.opens;
    summary.clicks += stats.clicks;
    summary.lastAt = later(summary.lastAt, stats.lastAt);
  }
  if (summary.opens > 1) summary.count = summary.opens;
  return summary;
}

export function tickLabel(summary: TickSummary, t: Translate): string {
  const { status, opens, lastAt } = summary;
  const parts = [statusWord(status, t)];
  if (opens > 0) parts.push(opens === 1 ? t("tick.openedOnce") : t("tick.openedTimes", { n: opens }));
  if (lastAt) parts.push(t("tick.last", { when: listDate(lastAt) }));
  return parts.join(SEPARATOR);
}

/** The status and the number of opens; without opens, the status and the time of the last event. */
export function tickTitle(summary: TickSummary, t: Translate): string {
  return tickLabel(summary, t).split(SEPARATOR).slice(0, 2).join(SEPARATOR);
}

export function recipientName(email: string, names?: NamesByAddress): string {
  return names?.get(email.toLowerCase()) || email;
}

export function recipientWords(recipient: TrackedRecipient, t: Translate): string {
  const { opens, clicks, hasReceipt, automated, lastAt } = recipientStats(recipient);
  const parts = [statusWord(recipient.status, t)];
  if (opens > 0) parts.push(opens === 1 ? t("tick.openedOnce") : t("tick.openedX", { n: opens }));
  if (clicks > 0) parts.push(clicks === 1 ? t("tick.clickedOne") : t("tick.clickedMany", { n: clicks }));
  if (hasReceipt) parts.push(t("tracking.receiptReceived"));
  if (automated > 0) parts.push(t("tracking.automatedHits", { n: automated }));
  if (lastAt) parts.push(t("tick.last", { when: relativeTime(lastAt) }));
  return parts.join(SEPARATOR);
}

export function tickTooltip(tracked: TrackedMessage, t: Translate, names?: NamesByAddress): string {
  const head = tickLabel(tickSummary(tracked), t);
  if (tracked.recipients.length < 2) return head;
  const lines = tracked.recipients.map(
    (recipient) => `${recipientName(recipient.email, names)}: ${recipientWords(recipient, t)}`,
  );
  return [head, ...lines].join("\n");
}
