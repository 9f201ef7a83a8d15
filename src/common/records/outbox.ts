import type { MessageFlags } from "./messages";

export interface SendEnvelope {
  from: string;
  to: string[];
  /** Without angle brackets. */
  messageId: string;
}

/** Added to a row when it is queued, so that its mail can be found again after the server renumbers a folder. */
export interface MailMarks {
  /** The UIDVALIDITY of the row's UIDs; absent in rows from earlier versions. */
  uidValidity?: number | null;
  /** Message-IDs, in the same order as the UIDs. */
  messageIds?: (string | null)[];
}

export interface SetFlagsPayload extends MailMarks {
  kind: "setFlags";
  folderId: string;
  /** `ids` and `remoteIds` are parallel arrays. */
  ids: string[];
  remoteIds: string[];
  patch: Partial<MessageFlags>;
}

export interface MovePayload extends MailMarks {
  kind: "move";
  ids: string[];
  fromFolderId: string;
  toFolderId: string;
  remoteIds: string[];
  /**
   * For moves done by copying: the destination's next UID before the first try. None of our copies has a
   * lower one.
   */
  copiesFrom?: number;
  /** The UIDVALIDITY of that UID. */
  copiesUnder?: number | null;
}

export interface DeletePayload extends MailMarks {
  kind: "delete";
  folderId: string;
  ids: string[];
  remoteIds: string[];
}

export interface SendPayload {
  kind: "send";
  envelope: SendEnvelope;
  /** Set on the last part of a message only. */
  draftId: string | null;
  sendId: string;
  /** The message was transmitted and the server didn't refuse it, so it may have arrived. */
  begun?: boolean;
}

export interface FileSentPayload {
  kind: "fileSent";
  folderId: string;
  messageId: string;
  sendId: string;
  /** How many send rows were queued with it. */
  parts: number;
}

export interface SaveDraftPayload extends MailMarks {
  kind: "saveDraft";
  draftId: string;
  previousRemoteDraftId: string | null;
}

export interface DeleteDraftPayload extends MailMarks {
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
