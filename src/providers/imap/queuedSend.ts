import type { FileSentPayload, SendPayload } from "../../common/records/outbox";
import type { MailDb } from "../../core/mailDb";

/** The outbox rows of one message: a part for each group of recipients, and the copy for Sent. */
interface QueuedSend {
  /** Those that haven't been sent yet. */
  parts: { id: string; payload: SendPayload }[];
  sentCopy: { id: string; attempts: number; payload: FileSentPayload } | undefined;
}

export function findQueuedSend(
  db: Pick<MailDb, "listOutbox">,
  accountId: string,
  messageId: string,
): QueuedSend {
  const parts: QueuedSend["parts"] = [];
  let sentCopy: QueuedSend["sentCopy"];
  for (const { id, attempts, payload } of db.listOutbox(accountId)) {
    if (payload?.kind === "send" && payload.envelope.messageId === messageId) parts.push({ id, payload });
    if (payload?.kind === "fileSent" && payload.messageId === messageId)
      sentCopy ??= { id, attempts, payload };
  }
  return { parts, sentCopy };
}

export function removeQueuedSend(db: Pick<MailDb, "removeOutbox">, { parts, sentCopy }: QueuedSend): void {
  for (const { id } of parts) db.removeOutbox(id);
  if (sentCopy) db.removeOutbox(sentCopy.id);
}
