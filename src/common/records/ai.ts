import type { FolderRole } from "./accounts";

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
