import type { FolderRole } from "./accounts";
import type { InboxCategory } from "./categories";

/** Everything in a view, including mail that is only on the server. */
export type BulkScope =
  | { kind: "folder"; folderId: string; categories?: InboxCategory[] }
  | { kind: "role"; role: FolderRole; categories?: InboxCategory[] }
  | { kind: "label"; labelId: string }
  | { kind: "search"; query: string };

/** Into one folder, or into the folder that each account has for such mail. */
export type MailMove =
  { kind: "move"; folderId: string } | { kind: "archive" | "trash" | "spam" | "inbox" | "notSpam" };

/** An action on mail, either on a few selected messages or on everything in a view. */
export type BulkOp =
  | MailMove
  | { kind: "read" | "unread" | "star" | "unstar" }
  | { kind: "deleteForever" }
  | { kind: "label"; labelId: string; on: boolean }
  | { kind: "tab"; category: InboxCategory };

export interface BulkCount {
  /** Identifies the counted mail in the request that acts on it. */
  token: string;
  total: number;
  local: number;
  serverOnly: number;
  /** Without the mail in folders that their servers didn't list. */
  deletable: number;
}

export interface BulkProgress {
  jobId: string;
  op: BulkOp;
  phase: "running" | "done" | "undoing" | "undone";
  done: number;
  total: number;
  failed: number;
}
