import type { DraftTracking } from "./drafts";

/** In rising order. A click or a read receipt means "read", a loaded picture only "opened". A status never falls. */
export const READ_STATUSES = ["delivered", "possibly_auto", "opened", "read"] as const;
export type ReadStatus = (typeof READ_STATUSES)[number];
export const strongestStatus = (statuses: readonly ReadStatus[]): ReadStatus =>
  READ_STATUSES.findLast((status) => statuses.includes(status)) ?? "delivered";
export type ReadConfidence = "none" | "low" | "medium" | "high";

/** Mail servers and proxies load pictures right after delivery; a person rarely does. */
export const AUTO_OPEN_WINDOW_SECONDS = 30;

export interface TrackingEvent {
  id: string;
  recipientToken: string;
  kind: "pixel" | "click" | "mdn";
  at: string;
  approxLocation: string | null;
  /** As the service reports it: "desktop", "mobile", "webmail-proxy", "scanner", "unknown"... */
  deviceClass: string;
  isScanner: boolean;
  secondsSinceDelivery: number | null;
  userAgent: string | null;
  linkUrl: string | null;
}

export interface TrackedRecipient {
  token: string;
  email: string;
  status: ReadStatus;
  confidence: ReadConfidence;
  /** When the status was reached; null for "delivered". */
  bestEventAt: string | null;
  /** Oldest first. */
  events: TrackingEvent[];
}

export interface TrackedMessage extends DraftTracking {
  id: string;
  accountId: string;
  /** The letter's Message-ID header. */
  messageId: string;
  subject: string;
  sentAt: string;
  recipients: TrackedRecipient[];
}

/** The combined result of all events for one recipient. */
export interface ReadRanking {
  status: ReadStatus;
  confidence: ReadConfidence;
  bestEventAt: string | null;
}

/** The token in one recipient's copy of a tracked letter, and when the letter was sent. */
export interface SentToken {
  sentAt: string;
  token: string;
}
