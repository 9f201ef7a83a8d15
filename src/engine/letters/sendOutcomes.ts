import { domainOfEmail } from "../../common/addresses";
import { codeAndDetailOf } from "../../common/codedError";
import { errorText, firstLine } from "../../common/errors";
import { failureText } from "../../common/i18n/failureText";
import { formatSize } from "../../common/messageSize";
import type { Draft, SendErrorNote } from "../../common/records/drafts";
import type { AcceptedDelivery, SendPartial, SendRejection } from "../../common/records/sync";
import { nowIso } from "../../core/ids";
import type { SizeLimits } from "../../providers/imap/sizeLimits";
import type { EngineContext, EngineService } from "../context";
import type { NotificationTarget } from "../notifier";
import type { Drafts } from "./drafts";
import type { LetterStates } from "./letterStates";

/** Reports mail that wasn't sent, and puts it back among the drafts. */
export class SendOutcomes implements EngineService {
  constructor(
    private readonly context: EngineContext,
    private readonly states: LetterStates,
    private readonly drafts: Drafts,
    private readonly sizeLimits: SizeLimits,
  ) {}

  /** Reports a letter that failed before it was queued. It is still among the drafts. */
  reportFailure(draft: Draft, failure: unknown): void {
    const error = firstLine(errorText(failure));
    console.error("[main] send failed before it was queued:", failure);
    this.context.emit("send:failed", {
      draftId: draft.id,
      subject: draft.subject,
      error,
      ...codeAndDetailOf(failure),
    });
    const reason = failureText(this.context.translate, failure) ?? error;
    const body = this.context.translate("send.failed", {
      subject: this.subjectOrPlaceholder(draft.subject),
      error: reason,
    });
    this.notify(this.context.translate("send.failedTitle"), body, { draftId: draft.id });
  }

  /** Reports "sent" once the server has accepted the message's last part, the only one with a `draftId`. */
  onSent(accountId: string, { draftId }: AcceptedDelivery): void {
    if (draftId) this.context.emit("send:sent", { draftId, accountId });
  }

  /** The server refused the message. */
  async onSendRejected(accountId: string, rejection: SendRejection): Promise<void> {
    const { store, emit } = this.context;
    if (rejection.draftId) this.states.clear(rejection.draftId);
    store.tracking.deleteByMessageId(rejection.messageId);
    if (rejection.reason !== "rejected") void this.sizeLimits.refresh(accountId);
    const draft = rejection.draftId ? store.getDraftWithoutPictures(rejection.draftId) : null;
    const account = store.getAccount(accountId);
    if (!draft || !account) return;

    const error = this.noteOf(rejection, accountId, account.email);
    this.drafts.copies.remove(draft);
    const returnedDraft: Draft = {
      ...draft,
      sendAt: null,
      remoteDraftId: null,
      sendError: error,
      updatedAt: nowIso(),
    };
    store.saveDraft(returnedDraft);
    this.drafts.refreshDraftList(accountId);
    // Notify before the copy is made, since a quitting program doesn't wait for the copy.
    this.notifyRejected(returnedDraft, error);
    await this.drafts.copies.queueUpload(returnedDraft, await store.readDraftPictures(returnedDraft.id));
    emit("send:rejected", { draftId: draft.id, subject: draft.subject, error });
  }

  /** The server refused some recipients; the others got the message. */
  onSendPartial(accountId: string, { draftId, messageId, rejected }: SendPartial): void {
    const { store, emit } = this.context;
    const subject =
      (draftId ? store.getDraftWithoutPictures(draftId)?.subject : null) ??
      store.tracking.byMessageId(messageId)?.subject ??
      store.listByMessageId(accountId, messageId)[0]?.subject ??
      "";
    store.tracking.deleteRecipients(messageId, rejected);
    emit("send:partial", { accountId, subject, rejected });
    const body = this.context.translate("send.partial", {
      subject: this.subjectOrPlaceholder(subject),
      who: rejected.join(", "),
    });
    this.notify(this.context.translate("send.partialTitle"), body, null);
  }

  private noteOf(rejection: SendRejection, accountId: string, email: string): SendErrorNote {
    const known = this.sizeLimits.get(accountId);
    const knownBytes = known && known.source !== "estimated" ? known.bytes : null;
    return {
      ...(rejection.reason === "rejected"
        ? { kind: "rejected", recipients: rejection.rejected ?? [] }
        : { kind: "too-big" }),
      at: nowIso(),
      sizeBytes: rejection.sizeBytes,
      limitBytes: rejection.limitBytes ?? knownBytes,
      provider: known?.provider ?? null,
      domain: known?.domain ?? (domainOfEmail(email) || null),
    };
  }

  private notifyRejected({ id, subject }: Draft, note: SendErrorNote): void {
    const title = this.subjectOrPlaceholder(subject);
    const target = { draftId: id };
    if (note.kind === "rejected") {
      const who = note.recipients?.join(", ");
      const body = this.context.translate("send.rejectedBody", { subject: title, who });
      this.notify(this.context.translate("send.rejectedTitle"), body, target);
      return;
    }
    const body = this.context.translate("size.notifyBody", {
      provider: note.provider ?? this.context.translate("size.serverOfStart", { domain: note.domain ?? "" }),
      size: formatSize(note.sizeBytes),
    });
    this.notify(this.context.translate("size.notifyTitle"), `${title} — ${body}`, target);
  }

  /** A focused window shows the failure itself, unless the lock screen hides it. */
  private notify(title: string, body: string, target: NotificationTarget): void {
    const { window, lock } = this.context.deps;
    if (!window()?.focused || lock.isLocked()) this.context.notifier.show(title, body, target);
  }

  private subjectOrPlaceholder(subject: string): string {
    return subject || this.context.translate("common.noSubject");
  }
}
