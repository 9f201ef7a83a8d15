import { refusedPeople } from "../../common/i18n/refusedPeople";
import { t } from "../i18n/t";
import { explainError } from "./explainError";
import { reportAction } from "./notices";
import type { NoticeAction, ViewState } from "./state";
import type { GetStore, SetStore } from "./store";

/**
 * A problem with a code, such as a refused sign-in, prevents sending. Others, such as a full mailbox, don't.
 */
const isSendingBlocked = ({ syncStatus }: Pick<ViewState, "syncStatus">, accountId: string) =>
  Boolean(syncStatus[accountId]?.code);

/** The text for a letter that hasn't been sent yet: "waiting" if the account has no connection, otherwise "sending". */
export const sendingStatusKey = (state: Pick<ViewState, "syncStatus">, accountId: string) =>
  isSendingBlocked(state, accountId) ? "toast.waiting" : "undo.sending";

/** Reports what happens to mail after its compose window has closed. */
export function subscribeToSending(set: SetStore, get: GetStore): void {
  /** The account of the last letter, until it is sent or its server proves unreachable. */
  let lastSentFrom: string | null = null;
  const sayWaiting = () => {
    lastSentFrom = null;
    showToast(t("toast.waiting"));
  };
  const showToast = (text: string) => get().showToast(text);
  const subjectOrNone = (subject: string) => subject || t("common.noSubject");
  const showUnsent = (draftId: string, text: string, further: NoticeAction[] = []) => {
    get().closeUnsentNotice(draftId);
    const openDraft = { label: t("size.openDraft"), run: () => get().reopenDraft(draftId) };
    const notice = { draftId, text, actions: [openDraft, ...further] };
    // In place of "Sending…".
    set(({ unsentLetters }) => ({
      unsentLetters: [...unsentLetters, notice],
      toast: null,
      toastAction: null,
    }));
  };

  // The letter is in the outbox now.
  mail.on("send:left", ({ draftId, accountId }) => {
    // A scheduled mail can be sent while the user has it open again. Close it, since later edits would be
    // lost.
    get().removeCompose(draftId);
    get().closeUnsentNotice(draftId);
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
  // Scheduled letters that are late are sent together, so "Undo" takes back all of them.
  mail.on("send:counting", ({ draftId, undoUntil }) =>
    get().showSendUndo([...(get().undo?.letterIds ?? []), draftId], undoUntil),
  );
  mail.on("send:rejected", ({ draftId, subject, error }) => {
    const values = { subject: subjectOrNone(subject), who: refusedPeople(t, error) };
    const refusal = error.isPartial ? "send.partial" : "send.rejectedBack";
    const text = error.kind === "rejected" ? t(refusal, values) : t("size.backToDrafts", values);
    showUnsent(draftId, text);
    void get().loadTracked();
  });
  mail.on("send:failed", ({ draftId, subject, error: message, ...code }) => {
    const error = explainError({ message, ...code });
    const text = t("send.failed", { subject: subjectOrNone(subject), error });
    showUnsent(draftId, text, [reportAction(get, "send-failed")]);
  });
}
