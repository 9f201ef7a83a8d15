import { refusedPeople } from "../../common/i18n/refusedPeople";
import { t } from "../i18n/t";
import { explainError } from "./explainError";
import type { ViewState } from "./state";
import type { GetStore } from "./store";

/**
 * A problem with a code, such as a refused sign-in, prevents sending. Others, such as a full mailbox, don't.
 */
const isSendingBlocked = ({ syncStatus }: Pick<ViewState, "syncStatus">, accountId: string) =>
  Boolean(syncStatus[accountId]?.code);

/** The text for a letter that hasn't been sent yet: "waiting" if the account has no connection, otherwise "sending". */
export const sendingStatusKey = (state: Pick<ViewState, "syncStatus">, accountId: string) =>
  isSendingBlocked(state, accountId) ? "toast.waiting" : "undo.sending";

/** Reports what happens to mail after its compose window has closed. */
export function subscribeToSending(get: GetStore): void {
  /** The account of the last letter, until it is sent or its server proves unreachable. */
  let lastSentFrom: string | null = null;
  const sayWaiting = () => {
    lastSentFrom = null;
    showToast(t("toast.waiting"));
  };
  const showToast = (text: string) => get().showToast(text);
  const subjectOrNone = (subject: string) => subject || t("common.noSubject");
  const openDraftAction = (draftId: string) => ({
    label: t("size.openDraft"),
    run: () => void get().reopenDraft(draftId),
  });

  // The letter is in the outbox now.
  mail.on("send:left", ({ draftId, accountId }) => {
    // A scheduled mail can be sent while the user has it open again. Close it, since later edits would be
    // lost.
    get().removeCompose(draftId);
    lastSentFrom = accountId;
    if (isSendingBlocked(get(), accountId)) sayWaiting();
    else showToast(t("undo.sending"));
  });
  mail.on("sync:status", ({ accountId, status }) => {
    if (accountId === lastSentFrom && !status.syncing && status.unsent && status.error) sayWaiting();
  });
  mail.on("send:sent", ({ accountId }) => {
    if (lastSentFrom === accountId) lastSentFrom = null;
    showToast(t("toast.sent"));
  });
  mail.on("send:counting", ({ draftId, undoUntil }) => get().showSendUndo(draftId, undoUntil));
  mail.on("send:rejected", ({ draftId, subject, error }) => {
    const values = { subject: subjectOrNone(subject), who: refusedPeople(t, error) };
    const refusal = error.isPartial ? "send.partial" : "send.rejectedBack";
    const text = error.kind === "rejected" ? t(refusal, values) : t("size.backToDrafts", values);
    get().showToast(text, openDraftAction(draftId));
    void get().loadTracked();
  });
  mail.on("send:failed", ({ draftId, subject, error: message, ...code }) => {
    const error = explainError({ message, ...code });
    const text = t("send.failed", { subject: subjectOrNone(subject), error });
    // The last argument adds a button that reports the problem to the maker.
    get().showToast(text, openDraftAction(draftId), "send-failed");
  });
}
