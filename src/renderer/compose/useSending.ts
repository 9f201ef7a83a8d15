import { type Dispatch, type SetStateAction, useEffect, useRef, useState } from "react";
import type { Draft } from "../../common/records/drafts";
import type { SizeLimit } from "../../common/records/sync";
import { isValidEmail } from "../format/addresses";
import { useLocale, useT } from "../i18n/useT";
import { runPluginCommand } from "../plugins/runPluginCommand";
import { explainError } from "../store/explainError";
import { useStore } from "../store/store";
import { askConfirm } from "../ui/ask";
import type { OpenDraft } from "./OpenDraft";
import { outgoing, stored } from "./outgoing";
import { askSizeChoice } from "./size/askSizeChoice";
import { pluginOffers } from "./size/pluginOffers";
import { shrinkCandidates } from "./size/shrinkPictures";
import { overText, sizeState } from "./size/sizeState";
import type { Size } from "./size/useSize";
import { canLeaveAt } from "./tools/useSchedule";

interface SendingOptions {
  size: Size;
  /** The send time in the input's format; empty to send now. */
  schedule: string;
  setError: Dispatch<SetStateAction<string | null>>;
}

/** Removes the error message once the user has solved the problem that it names. */
function useSolved(problem: string | null, setError: SendingOptions["setError"]): void {
  useEffect(() => () => setError((shown) => (shown === problem ? null : shown)), [problem, setError]);
}

/** Takes a letter from the Send button to the core. `force` sends it even if it is too big. */
export function useSending(draft: OpenDraft, { size, schedule, setError }: SendingOptions) {
  const t = useT();
  const locale = useLocale();
  const [sending, setSending] = useState(false);
  /** Set synchronously, so that a held key can't send twice before the next render. */
  const underWay = useRef(false);

  function recipientError({ to, cc, bcc }: Draft): string | null {
    const recipients = [...to, ...cc, ...bcc];
    const wrong = recipients.find(({ email }) => !isValidEmail(email));
    if (wrong) return t("compose.invalidAddress", { email: wrong.email });
    return recipients.length === 0 ? t("compose.noRecipients") : null;
  }

  const timeError = () => (canLeaveAt(schedule) ? null : t("snooze.futureOnly"));
  useSolved(recipientError(draft.current), setError);
  useSolved(timeError(), setError);

  /** Returns whether to send anyway. The dialog's other choices are carried out here. */
  async function sizeIsAccepted(outgoing: Draft, limit: SizeLimit): Promise<boolean> {
    const { attachments } = outgoing;
    const choice = await askSizeChoice({
      title: t(limit.source === "estimated" ? "size.dialogTitleEstimated" : "size.dialogTitle"),
      message: overText(sizeState(outgoing, limit).estimate.total, limit, t),
      canRemove: attachments.length > 0,
      canShrink: shrinkCandidates(attachments).length > 0,
      pluginActions: await pluginOffers(locale),
    });
    if (choice === "remove") size.removeLargest();
    if (choice === "shrink") void size.shrink();
    if (choice !== null && typeof choice === "object") {
      void runPluginCommand(choice.plugin, { source: "sizeDialog", draftId: outgoing.id });
    }
    return choice === "send";
  }

  const outgoingDraft = (): Draft => ({
    ...outgoing(draft.current),
    sendAt: schedule ? new Date(schedule).toISOString() : null,
  });

  async function handOver(outgoing: Draft): Promise<void> {
    draft.leaving = true;
    setSending(true);
    try {
      await useStore.getState().sendDraft(outgoing);
    } catch (error) {
      draft.leaving = false;
      setSending(false);
      const message = explainError(error);
      if (draft.entry()) return setError(message);
      // The compose window was closed in the meantime, so save the letter or it would be lost.
      await mail.compose.saveDraft(stored(draft.current));
      useStore.getState().showToast(message);
    }
  }

  /** Validates the letter, and asks for confirmation if it has no subject or is too big. */
  async function mayLeave(force: boolean): Promise<boolean> {
    const problem = recipientError(draft.current) ?? timeError();
    setError(problem);
    if (problem) return false;
    const isUnnamed = draft.current.subject.trim() === "";
    const question = t("compose.confirmNoSubject");
    if (isUnnamed && !(await askConfirm(question, t("compose.send"), { harmless: true }))) return false;
    const outgoing = outgoingDraft();
    const { limit } = size;
    if (force || !limit || sizeState(outgoing, limit).verdict !== "over") return true;
    return sizeIsAccepted(outgoing, limit);
  }

  async function send(force = false): Promise<void> {
    if (underWay.current) return;
    underWay.current = true;
    try {
      await draft.changesMade();
      if (await mayLeave(force)) await handOver(outgoingDraft());
    } finally {
      underWay.current = false;
    }
  }

  return { sending, send };
}
