export type BlockKind = "address" | "domain";

export interface BlockEntry {
  /** A normalised address, or a domain that covers its subdomains. */
  pattern: string;
  kind: BlockKind;
  /** The sender's display name when blocked; empty for a domain. */
  name: string;
  createdAt: string;
}

export interface BlockSender {
  email: string;
  name: string;
}

/** A preview of blocking some senders; `existing` counts the mail that would move to Trash. */
export interface BlockPreview {
  senders: BlockSender[];
  existing: number;
  domain: { domain: string; existing: number } | null;
}

export interface BlockRequest {
  senders: BlockSender[];
  /** Block the whole domain; applies only for a single sender. */
  domain: boolean;
  deleteExisting: boolean;
}

export interface BlockResult {
  /** Patterns that this request added. */
  blocked: string[];
  /** A label for every accepted sender, including those that were already blocked. */
  names: string[];
}

/** Why a server doesn't apply the list. `provider`: not an ordinary IMAP account with a password. */
export type SieveReason =
  | "provider"
  | "no-sieve"
  | "no-tls"
  | "no-plain"
  | "no-fileinto"
  | "other-filters"
  | "auth"
  | "refused"
  | "timeout"
  | "network";

/** Whether an account's own mail server applies the block list too. */
export interface SieveState {
  accountId: string;
  /** `none`: the server holds none of it; `local`: the user's own filters there keep it from working. */
  state: "none" | "server" | "local" | "error" | "unsupported";
  reason: SieveReason | null;
  patterns: string[];
}

export interface BlockList {
  /** `onServer`: the accounts whose server holds this block. */
  entries: (BlockEntry & { onServer: string[] })[];
  accounts: SieveState[];
}
