import { firstLine } from "../../../common/errors";
import type { SendPayload } from "../../../common/records/outbox";
import { findQueuedSend, removeQueuedSend } from "../queuedSend";
import { isSenderRefused, sizeRejection } from "../sendErrors";
import { removePartAndDraft } from "./delivery";
import type { DraftCopies } from "./draftCopies";
import { serverErrorText, type WorkerContext } from "./workerContext";

/** The other parts are the same message for other recipients, so all of it goes back to the user. */
export function handleTooBig(
  { db, events, accountId }: WorkerContext,
  rowId: string,
  { envelope, draftId }: SendPayload,
  error: unknown,
): void {
  const { messageId } = envelope;
  const sizeBytes = db.queuedMessageSize(rowId);
  const send = findQueuedSend(db, accountId, messageId);
  removeQueuedSend(db, send);
  events.onSendRejected?.(accountId, {
    draftId: draftId ?? send.parts.find(({ payload }) => payload.draftId)?.payload.draftId ?? null,
    messageId,
    sizeBytes,
    limitBytes: sizeRejection(error)?.limitBytes ?? null,
    detail: firstLine(serverErrorText(error)),
  });
}

/**
 * The server has rejected this part permanently. The message only goes back to the user if no other part has been
 * sent or is waiting.
 */
export function handleRejected(
  context: WorkerContext,
  draftCopies: DraftCopies,
  rowId: string,
  { envelope, draftId }: SendPayload,
  error: unknown,
): void {
  const { db, events, accountId } = context;
  const { messageId } = envelope;
  const rejected = isSenderRefused(error) ? [envelope.from] : envelope.to;
  const detail = firstLine(serverErrorText(error));
  const sizeBytes = db.queuedMessageSize(rowId);
  db.removeOutbox(rowId);
  const { parts: waiting, sentCopy } = findQueuedSend(db, accountId, messageId);
  // The row for the copy in Sent counts the parts that the server hasn't rejected, whether sent or still waiting.
  const partsLeft = Math.max(0, (sentCopy?.payload.parts ?? 1) - 1);
  if (sentCopy && partsLeft === 0) db.removeOutbox(sentCopy.id);
  else if (sentCopy) db.updateOutboxPayload(sentCopy.id, { ...sentCopy.payload, parts: partsLeft });

  if (partsLeft === 0 && waiting.length === 0) {
    const rejection = { draftId, messageId, sizeBytes, limitBytes: null, detail, rejected };
    events.onSendRejected?.(accountId, { ...rejection, reason: "rejected" });
    return;
  }
  const last = waiting.at(-1);
  // The draft is deleted once the last part is sent.
  if (draftId && last) db.updateOutboxPayload(last.id, { ...last.payload, draftId });
  else
    removePartAndDraft(context, draftCopies, rowId, draftId).catch((failure) =>
      console.warn("[sync]", failure),
    );
  events.onSendPartial?.(accountId, { messageId, draftId, rejected, detail });
}
