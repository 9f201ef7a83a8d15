import type { EmailAddress } from "../../common/records/messages";
import {
  type ReadStatus,
  strongestStatus,
  type TrackedMessage,
  type TrackedRecipient,
  type TrackingEvent,
} from "../../common/records/tracking";
import { listDate, relativeTime } from "../format/dates";
import type { Translate } from "../i18n/useT";

/** Display names by lower-case address. */
export type NamesByAddress = ReadonlyMap<string, string>;

export function toNamesByAddress(people: readonly EmailAddress[]): NamesByAddress {
  return new Map(people.filter(({ name }) => name).map(({ name, email }) => [email.toLowerCase(), name]));
}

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
  opens: number;
  lastAt?: string;
}

const SEPARATOR = " · ";

export function statusWord(status: ReadStatus, t: Translate): string {
  return t(`tick.${status}`);
}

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

export function tickSummary({ recipients }: TrackedMessage): TickSummary {
  const { opens, lastAt } = recipientStats({ events: recipients.flatMap(({ events }) => events) });
  return { status: strongestStatus(recipients.map(({ status }) => status)), opens, lastAt };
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
