import type { MessageFlags } from "./messages";
import type { SmtpSendResult } from "./sync";

export interface SendEnvelope {
  from: string;
  to: string[];
  /** Without angle brackets. */
  messageId: string;
}

/** Added to a row when it is queued, so that its mail can be found again after the server renumbers a folder. */
export interface LookupKeys {
  /** The UIDVALIDITY of the row's UIDs; absent in rows from earlier versions. */
  uidValidity?: number | null;
  /** Message-IDs, in the same order as the UIDs. */
  messageIds?: (string | null)[];
}

/** The mail that a row changes, as parallel lists. `entriesOf` and `withEntries` read and write them. */
export interface MailLists extends LookupKeys {
  ids: string[];
  remoteIds: string[];
}

export interface SetFlagsPayload extends MailLists {
  kind: "setFlags";
  folderId: string;
  patch: Partial<MessageFlags>;
}

export interface MovePayload extends MailLists {
  kind: "move";
  fromFolderId: string;
  toFolderId: string;
  /** Nobody knows yet whether the mail is in the folder. Until the worker has looked, its rows are hidden. */
  isUnconfirmed?: boolean;
  /**
   * Only for servers that move by copying: the destination's next UID before the first try. All copies that we
   * made have this UID or a higher one.
   */
  copiesFrom?: number;
  /** The UIDVALIDITY of that UID. */
  copiesUnder?: number | null;
}

export interface DeletePayload extends MailLists {
  kind: "delete";
  folderId: string;
  /** Queued by the automatic clean-up: if it fails, only the log says so. */
  isAutomatic?: boolean | undefined;
}

/** One message of a row. */
export interface MailEntry {
  id: string;
  remoteId: string;
  messageId: string | null;
}

export const entriesOf = ({ ids, remoteIds, messageIds }: MailLists): MailEntry[] =>
  ids.map((id, at) => ({ id, remoteId: remoteIds[at] ?? "", messageId: messageIds?.[at] ?? null }));

/** The same change for other mail. */
export const withEntries = <T extends MailLists>(payload: T, entries: readonly MailEntry[]): T => ({
  ...payload,
  ids: entries.map(({ id }) => id),
  remoteIds: entries.map(({ remoteId }) => remoteId),
  ...(payload.messageIds && { messageIds: entries.map(({ messageId }) => messageId) }),
});

/**
 * Sends one part of a message: the version for all of its recipients, or for some. Each tracked recipient gets a
 * version of their own.
 */
export interface SendPayload {
  kind: "send";
  envelope: SendEnvelope;
  /** Set on one part of a message only. A finished part passes it on. */
  draftId: string | null;
  /** Also in a header of the message, so that its copies in Sent can be found. */
  sendId: string;
  /** The message was transmitted and the server didn't refuse it, so it may have arrived. */
  begun?: boolean;
  /** Whom the server refused in parts that are finished, and why. */
  refused?: SmtpSendResult;
}

/** Adds the copy of a sent message to the Sent folder. */
export interface FileSentPayload {
  kind: "fileSent";
  folderId: string;
  messageId: string;
  sendId: string;
  /** How many send rows were queued with it, without those that the server refused. */
  parts: number;
}

export interface SaveDraftPayload {
  kind: "saveDraft";
  draftId: string;
}

export interface DeleteDraftPayload extends LookupKeys {
  kind: "deleteDraft";
  remoteDraftId: string;
  /** Removes every copy of this draft that its record doesn't name, when their UIDs are unknown. */
  draftId?: string;
}

export type OutboxPayload =
  | SetFlagsPayload
  | MovePayload
  | DeletePayload
  | SendPayload
  | FileSentPayload
  | SaveDraftPayload
  | DeleteDraftPayload;
export type OutboxKind = OutboxPayload["kind"];

/**
 * A queued server operation. Any message that it carries is read separately, since it can be many megabytes.
 */
export interface OutboxItem {
  id: string;
  accountId: string;
  kind: OutboxKind;
  /** Null when the stored text cannot be read. */
  payload: OutboxPayload | null;
  attempts: number;
  notBefore: string;
  lastError: string | null;
  createdAt: string;
}
