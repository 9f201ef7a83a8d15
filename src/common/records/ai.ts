import type { FolderRole } from "./accounts";
import type { PriorityLabel } from "./messages";

/** A natural-language search turned into conditions. */
export interface SearchSpec {
  terms?: string;
  from?: string;
  to?: string;
  subject?: string;
  after?: string;
  before?: string;
  hasAttachment?: boolean;
  attachmentType?: string;
  unread?: boolean;
  starred?: boolean;
  folderRole?: FolderRole;
}

export interface AiIndexStatus {
  enabled: boolean;
  running: boolean;
  indexed: number;
  total: number;
}

export interface AiSortProgress {
  running: boolean;
  done: number;
  total: number;
}

export interface AiStatus {
  enabled: boolean;
  mode: "nuvelo" | "byok" | "local";
  provider: string | null;
  model: string | null;
  /** Why AI cannot answer now; null when it can. */
  reason: string | null;
  gatewayUrl: string;
  gatewayRegistered: boolean;
  keys: Record<string, boolean>;
  index: AiIndexStatus;
  accounts: Record<string, boolean>;
}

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
