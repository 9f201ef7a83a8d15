import type { Folder, FolderRole } from "../common/records/accounts";
import type { HeaderMap } from "../common/records/categories";
import type { Attachment, MessageBody, MessageEnvelope, MessageFlags } from "../common/records/messages";
import type {
  CapabilityFlags,
  FlagUpdate,
  SmtpSendResult,
  UidFilter,
  UidListing,
} from "../common/records/sync";
import type { BodyTexts } from "../core/mime/bodyTexts";
import type { FolderState } from "./imap/cursor";
import type { ListedMail, MailTraits } from "./mailTraits";

export type Credentials =
  | { kind: "password"; user: string; password: string }
  | { kind: "oauth"; user: string; accessToken: string; refreshToken: string; expiresAt: number };

/** Credentials, or a function that is called for each new connection. */
export type CredentialsSource = Credentials | (() => Promise<Credentials>);

export interface RemoteFolder {
  /** Full path as the server spells it. */
  remoteId: string;
  name: string;
  /** Full path with "/" between its levels. */
  path: string;
  role: FolderRole;
  /** Whether the server names the role. Otherwise, it is guessed from the folder's name. */
  isMarked: boolean;
  parentRemoteId: string | null;
  position: number;
  /** Only when requested, and reported by the server. */
  state?: FolderState;
}

export interface KnownMessage {
  seen: boolean;
  flagged: boolean;
}

export interface SyncOptions {
  /**
   * All locally stored messages of the folder; only requested when the whole folder has to be compared. Null for mail
   * that is marked as deleted: another device may have taken back the mark.
   */
  listKnown(): Promise<ReadonlyMap<string, KnownMessage | null>>;
  isKnown(uid: string): boolean;
  /** The folder's state in the server's list of folders. */
  listedState?: FolderState | undefined;
}

export interface SyncFolderResult {
  /** The first of the new messages; `remainingUids` has the others. */
  upserts: MessageEnvelope[];
  /** UIDs of more new messages, to be fetched in this order. */
  remainingUids: number[];
  /** UIDs of mail that is no longer in the folder. */
  removed: string[];
  flagUpdates: FlagUpdate[];
  cursor: string;
  uidValidity: number | null;
  /** The first UID that counts as new. A first sync has none, unless it is resumed after an interruption. */
  firstNewUid: number | null;
}

/** An attachment carries its own bytes, since two parts can share a `partRef`. */
type FetchedAttachment = Attachment & { content: Uint8Array };

export interface FetchedBody {
  raw: Uint8Array;
  /** When the message came to the server; null if it doesn't say. */
  arrivedAt: string | null;
  body: MessageBody;
  searchTexts: BodyTexts;
  attachments: FetchedAttachment[];
  inReplyTo: string | null;
  references: string[];
  /** The message is a read receipt (message disposition notification). */
  isMdn: boolean;
}

export interface WatchState {
  alive: boolean;
  reconnects: number;
}

export interface WatchOptions {
  onState?: (state: WatchState) => void;
  /** The push connection was found dead; others may be dead too. */
  onDead?: () => void;
  heartbeatMs?: number;
  /** How long to wait for the reply to a heartbeat. */
  answerMs?: number;
}

export interface FolderPeek {
  uidValidity: number | null;
  uidNext: number | null;
  messages: number | null;
}

/** Thrown instead of touching a UID that now belongs to another message. */
export class MailboxRenumberedError extends Error {
  constructor(readonly uidValidity: number) {
    super("The server has renumbered this folder");
    this.name = "MailboxRenumberedError";
  }
}

/**
 * Gets mail that may have all the words, part by part, the newest first. `download` returns the beginnings of messages.
 * Returns whether to go on in this folder.
 */
export type OnFoundMail = (
  folder: Folder,
  uids: number[],
  download: (uids: number[]) => Promise<{ uid: number; source?: Buffer }[]>,
) => Promise<boolean>;

export type AppendFlags = { seen?: boolean; flagged?: boolean; draft?: boolean };

/**
 * One account's mail servers, as its sync worker uses them.
 *
 * Remote ids belong to the `uidValidity` of the folder record passed with them. If the server has a different
 * one, the operation throws `MailboxRenumberedError`.
 */
export interface MailProvider {
  connect(): Promise<void>;
  disconnect(): Promise<void>;
  listFolders(options?: { withStates?: boolean }): Promise<RemoteFolder[]>;
  syncFolder(folder: Folder, options: SyncOptions): Promise<SyncFolderResult>;
  fetchEnvelopes(folder: Folder, uids: number[]): Promise<MessageEnvelope[]>;
  /** Fetches all mail down to the returned `completeSince`. `exhausted` if all of the folder is stored then. */
  backfill(
    folder: Folder,
    options: { completeSince: string; limit: number; known: ReadonlySet<string> },
  ): Promise<{ envelopes: MessageEnvelope[]; completeSince: string; exhausted: boolean }>;
  fetchBody(folder: Folder, remoteId: string): Promise<FetchedBody>;
  setFlags(folder: Folder, remoteIds: string[], patch: Partial<MessageFlags>): Promise<void>;
  /** Returns old UID → new UID, as far as the server reports them. */
  move(folder: Folder, remoteIds: string[], destination: Folder): Promise<Map<string, string>>;
  /** Throws when the server still holds any of them. */
  delete(folder: Folder, remoteIds: string[]): Promise<void>;
  /** Returns the copy's UID, or a placeholder when the server does not report it. */
  append(folder: Folder, raw: Uint8Array, flags: AppendFlags): Promise<string>;
  /** `onBeforeSend` runs when the server is ready, before the message is sent. If it throws, nothing is sent. */
  send(
    raw: Uint8Array,
    envelope: { from: string; to: string[] },
    onBeforeSend?: () => void,
  ): Promise<SmtpSendResult>;
  /** Asks for a folder's state without opening it. */
  peekFolder(folder: Folder): Promise<FolderPeek>;
  /** Ends the previous search. Throws at the end if a folder couldn't be searched. */
  searchServer(folders: readonly Folder[], words: readonly string[], onFound: OnFoundMail): Promise<void>;
  /** Returns a function that stops watching. */
  watch(folder: Folder, onChange: () => void, options?: WatchOptions): Promise<() => void>;
  /** Drops the connection; the next call opens another. `onlyIfQuiet` spares one that is still receiving answers. */
  resetConnection(options?: { onlyIfQuiet?: boolean }): void;
  capabilityFlags(): CapabilityFlags | null;
  createFolder(name: string): Promise<void>;
  fetchHeaders(folder: Folder, remoteIds: string[]): Promise<Map<string, HeaderMap>>;
  /** Throws when the server refuses the search, so that an empty result always means "not found". */
  searchHeader(folder: Folder, name: string, value: string): Promise<string[]>;
  /**
   * Finds a message whose UID is unknown. With `exactly`, another message with the same Message-ID is never
   * accepted instead.
   */
  findMail(folder: Folder, mail: MailTraits, options?: { exactly?: boolean }): Promise<ListedMail[]>;
  /** A brief listing of every message in the folder. */
  listMail(folder: Folder): Promise<ListedMail[]>;
  listUids(folder: Folder, filter?: UidFilter): Promise<UidListing>;
}
