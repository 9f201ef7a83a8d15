import { errorFields } from "../../../common/errors";
import type { FileSentPayload, OutboxItem, SendEnvelope, SendPayload } from "../../../common/records/outbox";
import type { SmtpSendResult } from "../../../common/records/sync";
import { findQueuedSend } from "../queuedSend";
import type { DraftCopies } from "./draftCopies";
import { isRefusal } from "./errorKinds";
import type { SentCopies } from "./sentCopies";
import { serverErrorText, tryAndLog, type WorkerContext } from "./workerContext";

const FILING_ATTEMPTS_MAX = 300;

/** Hands queued messages to the outgoing server, and files their copies in Sent. */
export class Delivery {
  /** Outbox rows whose message the outgoing server has accepted, until they are removed. */
  private readonly accepted = new Set<string>();
  /** True from the first command of a message until the server's reply. */
  isTransmitting = false;

  constructor(
    private readonly context: WorkerContext,
    private readonly sentCopies: SentCopies,
    private readonly draftCopies: DraftCopies,
  ) {}

  /** Sends one part: the message for one group of recipients. */
  async send({ id }: OutboxItem, payload: SendPayload): Promise<void> {
    if (!this.accepted.has(id)) {
      const wasAccepted = this.context.possiblyAccepted.has(id) && (await this.isFiledByServer(payload));
      const result = wasAccepted ? { rejected: [], detail: "" } : await this.transmit(id, payload.envelope);
      // The mail is out: later errors must not send it again. Even removing the row can fail, when the disk is full.
      this.accepted.add(id);
      this.reportSent(payload, result);
    }
    await removePartAndDraft(this.context, this.draftCopies, id, payload.draftId);
    this.accepted.delete(id);
  }

  /**
   * Whether the server accepted the message in an earlier try whose reply got lost. The only proof is a copy in Sent
   * that the server filed itself. So it proves nothing if we may have filed that copy, or if the message has other
   * parts.
   */
  private async isFiledByServer({ envelope, sendId }: SendPayload): Promise<boolean> {
    const { db, accountId } = this.context;
    const sent = this.context.folder("sent");
    const { sentCopy } = findQueuedSend(db, accountId, envelope.messageId);
    const mayBeOurs = sentCopy?.attempts !== 0;
    if (!sent || mayBeOurs || sentCopy.payload.parts !== 1) return false;
    try {
      return (await this.sentCopies.findCopies(sent, sendId)).length > 0;
    } catch (error) {
      // A server that can't search header fields must not prevent sending.
      if (isRefusal(error)) return false;
      throw error;
    }
  }

  /** The user can undo sending until the server is ready for the message; after that only if the server refuses it. */
  private async transmit(rowId: string, envelope: SendEnvelope): Promise<SmtpSendResult> {
    const { db, provider } = this.context;
    const before = this.readPart(rowId);
    const onBeforeSend = () => {
      // A stopped worker wouldn't wait for the reply, so the message would be sent again.
      if (this.context.isStopped) throw new Error("The account was stopped");
      db.updateOutboxPayload(rowId, { ...this.readPart(rowId), begun: true });
      this.isTransmitting = true;
    };
    try {
      return await provider.send(await db.readQueuedMessage(rowId), envelope, onBeforeSend);
    } catch (error) {
      const isRefused = Boolean(errorFields(error).responseCode);
      // `begun` may stay set, since an earlier try may have succeeded although its reply got lost.
      if (isRefused) tryAndLog(() => db.updateOutboxPayload(rowId, before));
      throw error;
    } finally {
      this.isTransmitting = false;
    }
  }

  private readPart(rowId: string): SendPayload {
    const payload = this.context.db.getOutbox(rowId)?.payload;
    if (payload?.kind !== "send") throw new Error("The message was taken back");
    return payload;
  }

  private reportSent({ draftId, envelope }: SendPayload, result: SmtpSendResult): void {
    const { events, accountId } = this.context;
    const { messageId } = envelope;
    tryAndLog(() => this.sentCopies.onPartSent(messageId));
    tryAndLog(() => events.onSent?.(accountId, { messageId, draftId, recipients: envelope.to }));
    if (result.rejected.length > 0) {
      tryAndLog(() => events.onSendPartial?.(accountId, { messageId, draftId, ...result }));
    }
  }

  /** Whether at least one part of a message has been sent, so that it belongs in Sent. */
  isSentToAnyone({ messageId, parts }: FileSentPayload): boolean {
    const { db, accountId } = this.context;
    return findQueuedSend(db, accountId, messageId).parts.length < parts;
  }

  async fileSentCopy(item: OutboxItem, payload: FileSentPayload): Promise<void> {
    const sent = this.context.db.getFolder(payload.folderId) ?? this.context.folder("sent");
    if (!sent) return;
    const { messageId, sendId } = payload;
    try {
      const raw = await this.context.db.readQueuedMessage(item.id);
      await this.sentCopies.fileInSent(
        sent,
        raw,
        messageId,
        sendId,
        this.context.possiblyAccepted.has(item.id),
      );
    } catch (error) {
      this.context.reportStatus(this.context.filingErrorText(sent.id, serverErrorText(error)));
      if (!isRefusal(error) || item.attempts < FILING_ATTEMPTS_MAX) throw error;
    }
  }
}

/**
 * Removes a finished part, together with its draft if it has one: a draft that outlived its row could be sent again.
 */
export async function removePartAndDraft(
  { db }: WorkerContext,
  draftCopies: DraftCopies,
  rowId: string,
  draftId: string | null,
): Promise<void> {
  const remoteDraftId = (draftId && db.getDraftMetadata(draftId)?.remoteDraftId) || null;
  db.transaction(() => {
    db.removeOutbox(rowId);
    if (draftId) db.deleteDraft(draftId);
  });
  if (draftId) {
    await draftCopies
      .removeCopiesOfSentDraft(draftId, remoteDraftId)
      .catch((error) => console.warn("[sync]", error));
  }
}
