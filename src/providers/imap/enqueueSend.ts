import type { SendEnvelope } from "../../common/records/outbox";
import type { MailDb } from "../../core/store/mailDb";
import { withoutBrackets } from "./envelopes";

export interface SendPart {
  raw: Uint8Array;
  envelope: SendEnvelope;
}

export interface SendJob {
  accountId: string;
  /** One for all recipients, or one each. */
  parts: SendPart[];
  /** The copy for Sent; null when the first part serves. */
  sentRaw: Uint8Array | null;
  messageId: string;
  /** Marks all copies of this send. */
  sendId: string;
  draftId: string | null;
  /** The draft's copy on the server. */
  remoteDraftId: string | null;
}

const base64 = (bytes: Uint8Array) =>
  Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString("base64");

/** Queues a built message: its parts, then its copy for Sent, then the end of its draft. */
export function enqueueSend(db: Pick<MailDb, "enqueue" | "findFolderByRole">, job: SendJob): void {
  const { accountId, parts, sendId } = job;
  const messageId = withoutBrackets(job.messageId) ?? "";
  for (const [index, { raw, envelope }] of parts.entries()) {
    const isLast = index === parts.length - 1;
    db.enqueue(accountId, "send", {
      kind: "send",
      rawBase64: base64(raw),
      envelope: { ...envelope, messageId },
      draftId: isLast ? job.draftId : null,
      sendId,
    });
  }
  const copy = job.sentRaw ?? parts[0]?.raw;
  if (copy) {
    // Without a Sent folder the row still counts the parts that have left.
    const folderId = db.findFolderByRole(accountId, "sent")?.id ?? "";
    const filing = { folderId, rawBase64: base64(copy), messageId, sendId, parts: parts.length };
    db.enqueue(accountId, "fileSent", { kind: "fileSent", ...filing });
  }
  if (job.remoteDraftId) {
    db.enqueue(accountId, "deleteDraft", { kind: "deleteDraft", remoteDraftId: job.remoteDraftId });
  }
}
