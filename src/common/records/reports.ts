/** Where the user started the report. No screen of this program uses "web". */
export type ReportContext = "settings" | "send-failed" | "sent-copy" | "delete-failed" | "sync-error" | "web";

export interface PendingReport {
  id: string;
  createdAt: string;
  attempts: number;
  state: "pending" | "failed";
  lastError: string | null;
  nextAttemptAt: string;
  /** The first line of the description. */
  preview: string;
}

export interface SentReport {
  id: string;
  number: string;
  sentAt: string;
  /** It was sent later, from the queue. */
  queued: boolean;
}

export interface ReportQueueStatus {
  pending: PendingReport[];
  sent: SentReport[];
}

export interface ReportInput {
  text: string;
  email: string | null;
  context: ReportContext;
  diagnosticsToken: string | null;
  screenshotToken: string | null;
}

export type ReportResult =
  | { state: "sent"; number: string }
  | { state: "queued" }
  | { state: "error"; code: "text" | "email" | "expired" | "full" | "refused" | "busy" };

/** A picture of the main window, held by the core under its token. */
export interface WindowScreenshot {
  token: string;
  dataUrl: string;
  width: number;
  height: number;
  bytes: number;
}

export interface FeatureRequestItem {
  id: string;
  title: string;
  votes: number;
  voted: boolean;
}

export interface FeatureRequestInput {
  title: string;
  details: string;
  email?: string;
  /** A honeypot: people never see this field, so only bots fill it in. */
  website: string;
}

/** A request that is `held` appears after a review. */
export type FeatureRequestOutcome =
  | { kind: "created"; request: FeatureRequestItem | null }
  | { kind: "held"; message: string }
  | { kind: "duplicate"; existing: FeatureRequestItem; message: string };

export type FeatureBoardResult<T> =
  { ok: true; value: T } | { ok: false; status: number; code: string; message: string };
