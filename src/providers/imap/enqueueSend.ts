import type { OutboxPayload, SendEnvelope } from "../../common/records/outbox";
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

/** What the outbox gets for a built message: its parts, then its copy for Sent. Made one by one, as they are large. */
export function* sendPayloads(job: SendJob, sentFolderId: string | undefined): Generator<OutboxPayload> {
  const { parts, sendId } = job;
  const messageId = withoutBrackets(job.messageId) ?? "";
  for (const [index, { raw, envelope }] of parts.entries()) {
    const isLast = index === parts.length - 1;
    yield {
      kind: "send",
      rawBase64: base64(raw),
      envelope: { ...envelope, messageId },
      draftId: isLast ? job.draftId : null,
      sendId,
    };
  }
  const copy = job.sentRaw ?? parts[0]?.raw;
  if (copy) {
    // Without a Sent folder the row still counts the parts that have left.
    const filing = { folderId: sentFolderId ?? "", messageId, sendId, parts: parts.length };
    yield { kind: "fileSent", rawBase64: base64(copy), ...filing };
  }
}

/** Queues a built message. `complete` runs in the transaction from which on it is sure to leave. */
export async function enqueueSend(
  db: Pick<MailDb, "enqueue" | "enqueueTogether" | "findFolderByRole">,
  job: SendJob,
  complete: () => void = () => {},
): Promise<void> {
  const { accountId, remoteDraftId } = job;
  const sent = db.findFolderByRole(accountId, "sent");
  await db.enqueueTogether(accountId, sendPayloads(job, sent?.id), () => {
    complete();
    if (remoteDraftId) db.enqueue(accountId, "deleteDraft", { kind: "deleteDraft", remoteDraftId });
  });
}
