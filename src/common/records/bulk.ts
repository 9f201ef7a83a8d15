import type { FolderRole } from "./accounts";
import type { InboxCategory } from "./categories";

/** What a view selects as a whole, also the mail that is only on the server. */
export type BulkScope =
  | { kind: "folder"; folderId: string; categories?: InboxCategory[] }
  | { kind: "role"; role: FolderRole; categories?: InboxCategory[] }
  | { kind: "label"; labelId: string }
  | { kind: "search"; query: string };

export type BulkOp =
  | { kind: "read" | "unread" | "star" | "unstar" }
  | { kind: "move"; folderId: string }
  | { kind: "archive" | "trash" | "spam" | "inbox" | "notSpam" | "deleteForever" }
  | { kind: "label"; labelId: string; on: boolean }
  | { kind: "tab"; category: InboxCategory };

export interface BulkCount {
  token: string;
  total: number;
  local: number;
  serverOnly: number;
}

export interface BulkProgress {
  jobId: string;
  op: BulkOp;
  phase: "running" | "done" | "undoing" | "undone";
  done: number;
  total: number;
  failed: number;
}
