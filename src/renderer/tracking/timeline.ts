import {
  AUTO_OPEN_WINDOW_SECONDS,
  type ReadStatus,
  type TrackedMessage,
  type TrackedRecipient,
  type TrackingEvent,
} from "../../common/records/tracking";
import { type NamesByAddress, recipientName, recipientStats } from "./summaries";

export const ENTRIES_SHOWN = 20;

export const RECIPIENTS_SHOWN = 3;

export interface TimelineEntry {
  id: string;
  kind: "open" | "click" | "receipt" | "sent";
  at: string;
  isAutomatic: boolean;
  /** So soon after delivery that a program may have opened it. */
  isEarly: boolean;
  link?: string;
}

export interface RecipientTimeline {
  token: string;
  email: string;
  name: string;
  status: ReadStatus;
  /** The opens and the latest time leave out the automatic entries. */
  opens: number;
  lastAt?: string;
  entries: TimelineEntry[];
}

const KIND = { pixel: "open", click: "click", mdn: "receipt" } as const;

function toEntry(event: TrackingEvent): TimelineEntry {
  const { id, at, isScanner, secondsSinceDelivery } = event;
  return {
    id,
    at,
    kind: KIND[event.kind],
    isAutomatic: isScanner,
    isEarly:
      !isScanner &&
      event.kind === "pixel" &&
      secondsSinceDelivery !== null &&
      secondsSinceDelivery <= AUTO_OPEN_WINDOW_SECONDS,
    link: event.kind === "click" ? (event.linkUrl ?? undefined) : undefined,
  };
}

const newestFirst = (a: TimelineEntry, b: TimelineEntry) =>
  b.at.localeCompare(a.at) || a.id.localeCompare(b.id);

function recipientTimeline(recipient: TrackedRecipient, names?: NamesByAddress): RecipientTimeline {
  const { token, email, status } = recipient;
  const { opens, lastAt } = recipientStats(recipient);
  return {
    token,
    email,
    name: recipientName(email, names),
    status,
    opens,
    lastAt,
    entries: recipient.events.map(toEntry).sort(newestFirst),
  };
}

/** A timeline for each recipient, the most recently active first. */
export function messageTimeline(tracked: TrackedMessage, names?: NamesByAddress): RecipientTimeline[] {
  return tracked.recipients
    .map((recipient) => recipientTimeline(recipient, names))
    .sort((a, b) => (b.lastAt ?? "").localeCompare(a.lastAt ?? ""));
}

export const visibleEntries = ({ entries }: RecipientTimeline, withAutomatic: boolean): TimelineEntry[] =>
  entries.filter(({ isAutomatic }) => withAutomatic || !isAutomatic);

export function sentEntry({ id, sentAt }: TrackedMessage): TimelineEntry {
  return { id: `sent-${id}`, kind: "sent", at: sentAt, isAutomatic: false, isEarly: false };
}

/** How many entries came from programs, not people, and are hidden at first. */
export const hiddenCount = (timelines: readonly RecipientTimeline[]): number =>
  timelines.flatMap(({ entries }) => entries).filter(({ isAutomatic }) => isAutomatic).length;

/** Cuts a long list, but never to hide a single item. */
export function collapse<T>(
  list: readonly T[],
  max: number,
  expanded: boolean,
): { shown: readonly T[]; more: number } {
  if (expanded || list.length <= max + 1) return { shown: list, more: 0 };
  return { shown: list.slice(0, max), more: list.length - max };
}

export function shortLink(link: string | undefined): string {
  if (!link) return "";
  const url = URL.parse(link);
  if (!url) return link.length <= 32 ? link : `${link.slice(0, 31)}…`;
  const more = (url.pathname !== "" && url.pathname !== "/") || url.search || url.hash;
  return url.host.replace(/^www\./, "") + (more ? "/…" : "");
}
