import { errorFields, firstLine } from "../../../common/errors";
import type { FileSentPayload, OutboxItem, SendEnvelope, SendPayload } from "../../../common/records/outbox";
import type { SmtpSendResult } from "../../../common/records/sync";
import { refusesSender, sizeRejection } from "../sendErrors";
import type { DraftCopies } from "./draftCopies";
import type { SentCopies } from "./sentCopies";
import { isRefusal } from "./troubles";
import { messageOf, quietly, type WorkerContext } from "./workerContext";

const FILING_GIVE_UP_ATTEMPTS = 300;

const warn = (error: unknown) => console.warn("[sync]", error);

/** Hands queued messages to the outgoing server and handles its reply. */
export class Delivery {
  /** Outbox rows whose message the outgoing server has accepted, until they are removed. */
  private readonly accepted = new Set<string>();
  /** True from the first command of a message until the server's reply. */
  isTransmitting = false;

  constructor(
    private readonly context: WorkerContext,
    private readonly copies: SentCopies,
    private readonly drafts: DraftCopies,
  ) {}

  async send({ id }: OutboxItem, payload: SendPayload): Promise<void> {
    if (!this.accepted.has(id)) {
      const result = await this.handOver(id, payload);
      // The mail is out: later errors must not send it again. Even removing the row can fail, when the disk is full.
      this.accepted.add(id);
      this.reportSent(payload, result);
    }
    await this.finish(id, payload.draftId);
  }

  private reportSent({ draftId, envelope }: SendPayload, result: SmtpSendResult): void {
    const { events, accountId } = this.context;
    const { messageId } = envelope;
    quietly(() => this.copies.partLeft(messageId));
    quietly(() => events.onSent?.(accountId, { messageId, draftId, recipients: envelope.to }));
    if (result.rejected.length > 0) {
      quietly(() => events.onSendPartial?.(accountId, { messageId, draftId, ...result }));
    }
  }

  /** The row and its draft are removed together: a draft that outlived its row could be sent again. */
  private async finish(rowId: string, draftId: string | null): Promise<void> {
    const { db } = this.context;
    const remoteDraftId = (draftId && db.getDraftPlace(draftId)?.remoteDraftId) || null;
    db.transaction(() => {
      db.removeOutbox(rowId);
      if (draftId) db.deleteDraft(draftId);
    });
    this.accepted.delete(rowId);
    if (draftId) await this.drafts.removeSent(draftId, remoteDraftId).catch(warn);
  }

  /** The user can undo sending until the server is ready for the message; after that only if the server refuses it. */
  private async submit(rowId: string, envelope: SendEnvelope): Promise<SmtpSendResult> {
    const { db, provider } = this.context;
    const payloadOf = () => {
      const payload = db.getOutbox(rowId)?.payload;
      if (payload?.kind !== "send") throw new Error("The message was taken back");
      return payload;
    };
    const before = payloadOf();
    const onBegin = () => {
      // A stopped worker wouldn't wait for the reply, so the message would be sent again.
      if (this.context.isStopped) throw new Error("The account was stopped");
      db.updateOutboxPayload(rowId, { ...payloadOf(), begun: true });
      this.isTransmitting = true;
    };
    try {
      return await provider.send(await db.readMessage(rowId), envelope, onBegin);
    } catch (error) {
      // An earlier try may have succeeded although its reply got lost.
      if (errorFields(error).responseCode) quietly(() => db.updateOutboxPayload(rowId, before));
      throw error;
    } finally {
      this.isTransmitting = false;
    }
  }

  private async handOver(id: string, { envelope, sendId }: SendPayload): Promise<SmtpSendResult> {
    const { perhapsBegun } = this.context;
    if (perhapsBegun.has(id) && (await this.isOnServer(envelope.messageId, sendId))) {
      return { rejected: [], detail: "" };
    }
    return this.submit(id, envelope);
  }

  /**
   * If the connection dropped or the program quit during an earlier try, the server may or may not have
   * accepted the message. If the server files sent mail itself, a copy in Sent proves that it did, as long as
   * nothing else can have put it there.
   */
  private async isOnServer(messageId: string, sendId: string): Promise<boolean> {
    const sent = this.context.folder("sent");
    const filing = this.filingOf(messageId);
    if (!sent || filing?.parts !== 1) return false;
    const filedByUs = this.context.db.getOutbox(filing.id)?.attempts !== 0;
    if (filedByUs) return false;
    try {
      return (await this.copies.marked(sent, sendId)).length > 0;
    } catch (error) {
      // A server that can't search header fields must not prevent sending.
      if (isRefusal(error)) return false;
      throw error;
    }
  }

  /** Whether at least one part of a message has been sent, so that it belongs in Sent. */
  hasLeft({ messageId, parts }: Pick<FileSentPayload, "messageId" | "parts">): boolean {
    return this.queuedParts(messageId).length < parts;
  }

  async fileCopy(item: OutboxItem, payload: FileSentPayload): Promise<void> {
    const sent = this.context.db.getFolder(payload.folderId) ?? this.context.folder("sent");
    if (!sent) return;
    const { messageId, sendId } = payload;
    try {
      const raw = await this.context.db.readMessage(item.id);
      await this.copies.file(sent, raw, messageId, sendId, this.context.perhapsBegun.has(item.id));
    } catch (error) {
      this.context.report(this.context.filingProblem(sent.id, messageOf(error)));
      if (!isRefusal(error) || item.attempts < FILING_GIVE_UP_ATTEMPTS) throw error;
    }
  }

  tooBig(rowId: string, { envelope, draftId }: SendPayload, error: unknown): void {
    const { db, events, accountId } = this.context;
    const { messageId } = envelope;
    const sizeBytes = db.messageSize(rowId);
    const others = this.queuedParts(messageId);
    const filing = this.filingOf(messageId);
    for (const id of new Set([rowId, ...others.map((part) => part.id)])) db.removeOutbox(id);
    if (filing) db.removeOutbox(filing.id);
    events.onSendRejected?.(accountId, {
      draftId: draftId ?? others.find((part) => part.draftId)?.draftId ?? null,
      messageId,
      sizeBytes,
      limitBytes: sizeRejection(error)?.limitBytes ?? null,
      detail: firstLine(messageOf(error)),
    });
  }

  /** The server has rejected this part permanently; other parts of the message may still be sent. */
  refused(rowId: string, { envelope, draftId }: SendPayload, error: unknown): void {
    const { db, events, accountId } = this.context;
    const { messageId } = envelope;
    const rejected = refusesSender(error) ? [envelope.from] : envelope.to;
    const detail = firstLine(messageOf(error));
    const sizeBytes = db.messageSize(rowId);
    db.removeOutbox(rowId);
    const waiting = this.queuedParts(messageId);
    const filing = this.filingOf(messageId);
    const parts = Math.max(0, (filing?.parts ?? 1) - 1);
    if (filing) this.setParts(filing.id, parts);

    if (parts === 0 && waiting.length === 0) {
      const rejection = { draftId, messageId, sizeBytes, limitBytes: null, detail, rejected };
      events.onSendRejected?.(accountId, { ...rejection, reason: "rejected" });
      return;
    }
    const last = waiting.at(-1);
    if (draftId && last) this.handOverDraft(draftId, last.id);
    else this.finish(rowId, draftId).catch(warn);
    events.onSendPartial?.(accountId, { messageId, draftId, rejected, detail });
  }

  /** The draft is deleted once the last part is sent. */
  private handOverDraft(draftId: string, rowId: string): void {
    const { db } = this.context;
    const payload = db.getOutbox(rowId)?.payload;
    if (payload?.kind === "send") db.updateOutboxPayload(rowId, { ...payload, draftId });
  }

  private setParts(rowId: string, parts: number): void {
    const { db } = this.context;
    const payload = db.getOutbox(rowId)?.payload;
    if (parts === 0) db.removeOutbox(rowId);
    else if (payload?.kind === "fileSent") db.updateOutboxPayload(rowId, { ...payload, parts });
  }

  private queuedParts(messageId: string): { id: string; draftId: string | null }[] {
    return this.context.db
      .listOutbox(this.context.accountId)
      .flatMap(({ id, payload }) =>
        payload?.kind === "send" && payload.envelope.messageId === messageId
          ? [{ id, draftId: payload.draftId }]
          : [],
      );
  }

  private filingOf(messageId: string): { id: string; parts: number } | undefined {
    for (const { id, payload } of this.context.db.listOutbox(this.context.accountId)) {
      if (payload?.kind === "fileSent" && payload.messageId === messageId)
        return { id, parts: payload.parts };
    }
    return undefined;
  }
}
