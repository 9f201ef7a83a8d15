/** Where a contact comes from; `mail` marks people known from mail traffic alone. */
export type ContactSource = "import" | "carddav" | "google" | "microsoft" | "mail";

/** One suggestion of the address autocomplete. */
export interface ContactSuggestion {
  email: string;
  name: string;
  weight: number;
  lastUsedAt: string;
  source: ContactSource;
  sources: ContactSource[];
  photo: string | null;
  company: string;
}

/** A contact as an import or a sync source delivers it; `sourceId` is its key there. */
export interface ContactInput {
  sourceId: string;
  collection: string;
  etag: string | null;
  name: string;
  emails: string[];
  phones: string[];
  company: string;
  photo: string | null;
  updatedAt?: string;
}

/** A stored entry of the address book. */
export interface Contact extends Required<ContactInput> {
  id: string;
  /** null for imported contacts. */
  accountId: string | null;
  source: ContactSource;
}

export type ContactSyncState = "never" | "syncing" | "ok" | "error" | "unavailable" | "needs-signin";

export type ContactSyncErrorCode =
  | "auth"
  | "not-found"
  | "unconfirmed"
  | "scope"
  | "network"
  | "server"
  | "oauth-unavailable"
  | "unsupported-google"
  | "unsupported-microsoft";

export interface CardDavSyncState {
  home?: string;
  /** A server that the last search found but didn't send the password to. */
  offeredUrl?: string;
  books?: Record<string, { syncToken: string | null; ctag: string | null }>;
}

export interface GoogleSyncState {
  connectionsToken?: string;
  otherToken?: string;
}

export interface GraphSyncState {
  contactsDelta?: string;
}

/** The bookkeeping of one account's contact sync. */
export interface ContactSyncRecord {
  accountId: string;
  source: ContactSource;
  enabled: boolean;
  state: CardDavSyncState | GoogleSyncState | GraphSyncState;
  serverUrl: string | null;
  lastSyncAt: string | null;
  lastError: ContactSyncErrorCode | null;
  lastState: ContactSyncState;
}

/** The status of one account's contact sync, as the settings page shows it. */
export interface ContactSyncStatus
  extends Pick<ContactSyncRecord, "accountId" | "source" | "enabled" | "lastSyncAt" | "serverUrl"> {
  email: string;
  state: ContactSyncState;
  error: ContactSyncErrorCode | null;
  count: number;
  /** A server that was found; it gets the password once the user saves it as `serverUrl`. */
  offeredUrl: string | null;
}

export interface ContactCounts {
  imported: number;
  synced: number;
  mail: number;
}

export interface ContactImportResult {
  imported: number;
  skipped: number;
  error: "format" | "too-big" | null;
}

export interface ContactExportResult {
  path: string;
  count: number;
}

export type ContactRemoveScope =
  { kind: "imported" } | { kind: "synced" } | { kind: "account"; accountId: string } | { kind: "all" };
