import type { MessageFlags } from "./messages";

export interface SendEnvelope {
  from: string;
  to: string[];
  /** Without angle brackets. */
  messageId: string;
}

export interface SetFlagsPayload {
  kind: "setFlags";
  folderId: string;
  /** `ids` and `remoteIds` run in parallel. */
  ids: string[];
  remoteIds: string[];
  patch: Partial<MessageFlags>;
}

export interface MovePayload {
  kind: "move";
  ids: string[];
  fromFolderId: string;
  toFolderId: string;
  remoteIds: string[];
}

export interface DeletePayload {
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

export interface DeleteDraftPayload {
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

/** A queued server operation without its payload, which may hold a whole message. */
export interface OutboxEntry {
  id: string;
  accountId: string;
  kind: OutboxKind;
  attempts: number;
  notBefore: string;
  lastError: string | null;
  createdAt: string;
}

export interface OutboxItem extends OutboxEntry {
  /** Null when the stored text cannot be read. */
  payload: OutboxPayload | null;
}
