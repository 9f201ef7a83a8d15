import type { PriorityLabel } from "./messages";

/** One call of a language model: figures only, never mail text. */
export interface AiUsageRecord {
  at?: string;
  feature: string;
  provider: string;
  model: string;
  tokensIn: number;
  tokensOut: number;
  latencyMs: number;
  ok: boolean;
  /** The kind of failure. */
  error?: string | null;
}

export interface AiSummary {
  threadId: string;
  accountId: string;
  /** The newest message when the summary was made. */
  lastMessageId: string;
  summary: string;
  asks: string[];
  dates: string[];
  model: string;
  createdAt: string;
}

export interface AiLabel {
  messageId: string;
  accountId: string;
  label: PriorityLabel;
  /** 0 to 1. */
  confidence: number;
  /** "user" for the user's own choice. */
  model: string;
}

export type FollowUpState = "dismissed" | "snoozed";
