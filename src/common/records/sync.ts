import type { ProviderKind, ServerSettings } from "./accounts";
import type { MessageFlags } from "./messages";

/** The state of an account's synchronisation. */
export interface SyncStatus {
  /** A full pass over the account is running. */
  syncing: boolean;
  error: string | null;
  /** The kind of error, where its text is too technical to show. */
  code?: AccountErrorCode;
  /** Changes that are still waiting to reach the server. */
  pending: number;
  /** Those changes include mail to be sent. */
  unsent?: boolean;
  lastSyncAt: string | null;
}

/** Why an account could not be added or reached. A failed send can also be "too-big" or "rejected". */
export type AccountErrorCode =
  | "auth"
  | "duplicate"
  | "oauth-unavailable"
  | "oauth-cancelled"
  | "host"
  | "offline"
  | "refused"
  | "timeout"
  | "tls"
  | "unknown"
  | (string & {});

export interface AccountTestResult {
  ok: boolean;
  error: string | null;
  code: AccountErrorCode | null;
  stage: "imap" | "smtp" | null;
}

export type OAuthProvider = "gmail" | "microsoft";

export interface MailPreset {
  id: string;
  /** The browser sign-in that this provider offers. */
  oauth: OAuthProvider | null;
  imap: ServerSettings | null;
  smtp: ServerSettings | null;
  /** Set when the provider wants an app password in place of the normal one. */
  appPasswordUrl: string | null;
  twoStepUrl: string | null;
  domains: readonly string[];
  label: string | null;
  sizeLimitBytes: number | null;
  /** The server announces a different limit from the one it enforces. */
  ignoreServerSize?: boolean;
  /** An account that sends through one of these hosts, or a subdomain of one, belongs to this provider. */
  smtpHosts: readonly string[];
}

/** Suggested servers for an address; `imap` and `smtp` are present for the provider "imap". */
export interface DiscoveryResult {
  provider: ProviderKind;
  imap?: ServerSettings;
  smtp?: ServerSettings;
  /** False for a guess. */
  confident: boolean;
}

/** How large a message an account may send. */
export interface SizeLimit {
  bytes: number;
  source: "server" | "provider" | "estimated";
  provider: string | null;
  /** The domain of the account's address. */
  domain: string | null;
}

/** The extensions that an IMAP server supports. */
export interface CapabilityFlags {
  uidplus: boolean;
  idle: boolean;
  specialUse: boolean;
  move: boolean;
  condstore: boolean;
  qresync: boolean;
  gmailExt: boolean;
}

/** The UIDs in a folder, with the folder's state at that time. */
export interface UidListing {
  uids: number[];
  uidValidity: number | null;
  uidNext: number | null;
}

export interface UidFilter {
  seen?: boolean;
  flagged?: boolean;
  before?: Date;
}

export interface SmtpSendResult {
  /** Addresses refused while others were accepted. */
  rejected: string[];
  /** First line of the first refusal. */
  detail: string;
  /** The Message-ID under which the server sends and files the message, if it says so. */
  messageId?: string;
}

/** A message that the server refused. Its draft is addressed to those who didn't get it. */
export interface SendRejection {
  draftId: string | null;
  messageId: string;
  sizeBytes: number;
  limitBytes: number | null;
  detail: string;
  /** Absent when the message was too big. */
  reason?: "rejected";
  /** The refused addresses; only with a reason. */
  rejected?: string[];
  /** The other recipients have got the message. */
  isPartial?: boolean;
}

/** A delivery that the server accepted: a message to all its recipients, or to some of them. */
export interface AcceptedDelivery {
  messageId: string;
  /** Set once everybody has got the message. */
  draftId: string | null;
  recipients: string[];
}

/** A change that did not happen on the server. */
export interface ChangeFailure {
  /** Absent for mail that was to be deleted for good. */
  change?: "move" | "setFlags";
  folderId: string;
  count: number;
  /** True once it is no longer retried: the messages reappear. */
  gaveUp: boolean;
  detail: string;
}

export interface FlagUpdate {
  remoteId: string;
  flags: Pick<MessageFlags, "seen" | "flagged" | "answered" | "deleted">;
}
