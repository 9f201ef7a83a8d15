import type { FileSentPayload, SendPayload } from "../../common/records/outbox";
import type { SmtpSendResult } from "../../common/records/sync";
import type { MailDb } from "../../core/mailDb";

/** The outbox rows of one message: a part for each group of recipients, and the copy for Sent. */
interface QueuedSend {
  /** Those that haven't been sent yet. */
  parts: { id: string; payload: SendPayload }[];
  /** Gone once the copy is filed. */
  sentCopy: { id: string; attempts: number; payload: FileSentPayload } | undefined;
}

/** How a message ended: with everybody whom the server refused, and its last reason. */
export interface FinishedSend extends SmtpSendResult {
  draftId: string | null;
  /** The others have got the message. */
  isPartial: boolean;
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

/**
 * Removes a part that the server has accepted or refused. Another part takes over the draft's id and whom the server has
 * refused so far; after the last one, they are returned.
 */
export function removePart(
  db: MailDb,
  accountId: string,
  rowId: string,
  { envelope, ...part }: SendPayload,
  result: SmtpSendResult,
): FinishedSend | null {
  db.removeOutbox(rowId);
  const { parts, sentCopy } = findQueuedSend(db, accountId, envelope.messageId);
  const isRefused = result.rejected.length === envelope.to.length;
  const isPartial = !isRefused || sentCopy?.payload.parts !== 1;
  if (sentCopy && !isPartial) db.removeOutbox(sentCopy.id);
  else if (sentCopy && isRefused) {
    const { id, payload } = sentCopy;
    db.updateOutboxPayload(id, { ...payload, parts: payload.parts - 1 });
  }

  const next = parts.at(-1);
  const draftId = part.draftId ?? next?.payload.draftId ?? null;
  const results = [part.refused, next?.payload.refused, result].filter((each) => each !== undefined);
  const refused = {
    rejected: results.flatMap(({ rejected }) => rejected),
    detail: results.findLast(({ detail }) => detail)?.detail ?? "",
  };
  if (!next) return { draftId, ...refused, isPartial };
  db.updateOutboxPayload(next.id, { ...next.payload, draftId, refused });
  return null;
}
