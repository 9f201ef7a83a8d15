/** The inbox tabs, in display order. */
export const INBOX_CATEGORIES = ["primary", "promotions", "social", "updates", "forums"] as const;

export type InboxCategory = (typeof INBOX_CATEGORIES)[number];

export function isInboxCategory(value: unknown): value is InboxCategory {
  return (INBOX_CATEGORIES as readonly unknown[]).includes(value);
}

/**
 * Why a message has its tab. `auto` was decided with the mail's headers, `guess` without them. Empty means that it
 * hasn't been sorted yet.
 */
export type CategorySource = "" | "auto" | "guess" | "gmail" | "sender" | "user" | "rule";

/** Header fields by lower-case name. */
export type HeaderMap = Record<string, string>;

/** Data that the server sends with a new message besides its envelope. Only used when the row is created. */
export interface CategoryHints {
  headers?: HeaderMap | null;
  attachmentNames?: string[];
  gmailCategory?: InboxCategory | null;
}

export interface CategoryDecision {
  category: InboxCategory;
  source: CategorySource;
  reason: string;
}

/** The tab a message had before a move, as stored, so that the move can be undone exactly. */
export interface CategoryMoveRecord {
  id: string;
  category: InboxCategory | "";
  source: CategorySource;
}

/** Unread messages per tab. */
export type CategoryCounts = Record<InboxCategory, number>;

/** "Always put mail from this sender in this tab": `sender` is an address or "@" and a domain. */
export interface SenderOverride {
  sender: string;
  category: InboxCategory;
  createdAt: string;
}

/** Progress of the one-time sorting of mail that an account already had. */
export interface SortingState {
  /** `waiting`: for the account's first sync. */
  phase: "idle" | "waiting" | "sorting" | "done";
  done: number;
  total: number;
  counts: CategoryCounts;
  /** The progress is shown in a dialog, not in the background. */
  screen: boolean;
  summary: { total: number; counts: CategoryCounts } | null;
}
