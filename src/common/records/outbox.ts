import type { MessageFlags } from "./messages";

export interface SendEnvelope {
  from: string;
  to: string[];
  /** Without angle brackets. */
  messageId: string;
}

/** Stamped on a row when it is queued, so that it finds its mail again when the server has renumbered a folder. */
export interface MailMarks {
  /** What the row's UIDs were counted under; absent in rows of earlier versions. */
  uidValidity?: number | null;
  /** Message-IDs, running in parallel with the UIDs. */
  messageIds?: (string | null)[];
}

export interface SetFlagsPayload extends MailMarks {
  kind: "setFlags";
  folderId: string;
  /** `ids` and `remoteIds` run in parallel. */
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
}

export interface DeletePayload extends MailMarks {
  kind: "delete";
  folderId: string;
  ids: string[];
  remoteIds: string[];
}

export interface SendPayload {
  kind: "send";
  rawBase64: string;
  envelope: SendEnvelope;
  /** Set on the last part of a message only. */
  draftId: string | null;
  sendId: string;
}

export interface FileSentPayload {
  kind: "fileSent";
  folderId: string;
  rawBase64: string;
  messageId: string;
  sendId: string;
  /** How many send rows were queued with it. */
  parts: number;
}

export interface SaveDraftPayload {
  kind: "saveDraft";
  draftId: string;
  rawBase64: string;
  previousRemoteDraftId: string | null;
}

export interface DeleteDraftPayload extends MailMarks {
  kind: "deleteDraft";
  remoteDraftId: string;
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

type WithoutMessage<P> = P extends unknown ? Omit<P, "rawBase64"> : never;
/** A payload without the message it carries, which can be many megabytes. */
export type OutboxOutline = WithoutMessage<OutboxPayload>;

interface OutboxRow {
  id: string;
  accountId: string;
  kind: OutboxKind;
  attempts: number;
  notBefore: string;
  lastError: string | null;
  createdAt: string;
}

/** A queued server operation as the queue is listed: read the whole item to run it. */
export interface OutboxEntry extends OutboxRow {
  /** Null when the stored text cannot be read. */
  payload: OutboxOutline | null;
}

export interface OutboxItem extends OutboxRow {
  payload: OutboxPayload | null;
}
