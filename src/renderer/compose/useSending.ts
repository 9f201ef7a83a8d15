import { type Dispatch, type SetStateAction, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { Draft } from "../../common/records/drafts";
import { isValidEmail } from "../format/addresses";
import { type Translate, useLocale, useT } from "../i18n/useT";
import { runPluginCommand } from "../plugins/runPluginCommand";
import { whenUnlocked } from "../store/edits";
import { explainError } from "../store/explainError";
import { useStore } from "../store/store";
import { askConfirm } from "../ui/ask";
import { isTextFieldFocused } from "../ui/isTextField";
import { senderKeyError } from "./changeSender";
import type { OpenDraft, SendAttempt } from "./OpenDraft";
import { askSizeChoice } from "./size/askSizeChoice";
import { shrinkCandidates } from "./size/shrinkPictures";
import { loadSizeDialogActions } from "./size/sizeDialogActions";
import { overText, sizeState } from "./size/sizeState";
import type { MessageSize } from "./size/useMessageSize";
import { toOutgoing, toStoredDraft } from "./toOutgoing";
import { canSendAt } from "./tools/useSchedule";

/** What decides whose keys a letter needs. */
const KEY_FIELDS = ["secure", "to", "cc", "bcc"] as const;

interface SendingOptions {
  size: MessageSize;
  /** The send time in the input's format; empty to send now. */
  schedule: string;
  setError: Dispatch<SetStateAction<string | null>>;
}

/** Takes a letter from the Send button to the core. */
export function useSending(draft: OpenDraft, options: SendingOptions) {
  const { setError } = options;
  /** The send time and the size limit can change while the letter waits to be sent. */
  const latest = useRef(options);
  latest.current = options;
  const t = useT();
  const locale = useLocale();
  const [sending, setSending] = useState(false);
  const [isSubmitted, setIsSubmitted] = useState(false);
  useClearWhenSolved(recipientError(draft.current, t), setError);
  useClearWhenSolved(timeError(options.schedule, t), setError);
  useClearWhenSolved(
    useStore(() => senderKeyError(draft.current, t)),
    setError,
  );
  /** Why the core refused the letter, and the letter as it was then. The reason can be a missing key. */
  const [refusal, setRefusal] = useState<{ reason: string; letter: Draft } | null>(null);
  const isUnsolved = refusal && KEY_FIELDS.every((field) => refusal.letter[field] === draft.current[field]);
  useClearWhenSolved(isUnsolved ? refusal.reason : null, setError);

  /** `force` sends the letter even if it is too big. */
  async function send(force = false): Promise<void> {
    const attempt = draft.beginSend();
    if (!attempt) return;
    setSending(draft.isChanging);
    try {
      await sendWhenReady(attempt, force);
    } catch (error) {
      const reason = explainError(error);
      setRefusal({ reason, letter: draft.current });
      setError(reason);
    } finally {
      draft.endSend(attempt);
      setSending(false);
    }
  }

  /** After each wait the letter may be closed or discarded, and must not be sent. */
  async function sendWhenReady(attempt: SendAttempt, force: boolean): Promise<void> {
    await draft.finishSlowChanges();
    await whenUnlocked();
    if (!draft.isWanted(attempt)) return;
    const problem =
      draft.takeMissing() ?? recipientError(draft.current, t) ?? timeError(latest.current.schedule, t);
    setError(problem);
    if (problem) return;
    attempt.isAsking = true;
    const isConfirmed = (await confirmMissingSubject()) && (force || (await resolveOversize()));
    attempt.isAsking = false;
    if (!isConfirmed || !draft.isWanted(attempt)) return;
    // Built anew, since the letter can change while a dialog is open.
    const letter = currentLetter();
    setSending(true);
    await useStore.getState().checkWithPlugins(letter);
    if (draft.isWanted(attempt)) await submitLetter(letter);
  }

  async function confirmMissingSubject(): Promise<boolean> {
    if (draft.current.subject.trim() !== "") return true;
    return askConfirm(t("compose.confirmNoSubject"), t("compose.send"), { harmless: true });
  }

  /**
   * If the letter is too big, asks what to do about it and does that. Returns whether to send the letter now.
   */
  async function resolveOversize(): Promise<boolean> {
    const letter = currentLetter();
    const { size } = latest.current;
    const { limit } = size;
    if (!limit || sizeState(letter, limit).verdict !== "over") return true;
    const { id, attachments } = letter;
    const choice = await askSizeChoice({
      title: t(limit.source === "estimated" ? "size.dialogTitleEstimated" : "size.dialogTitle"),
      message: overText(sizeState(letter, limit).estimate.total, limit, t),
      canRemove: attachments.length > 0,
      canShrink: shrinkCandidates(attachments).length > 0,
      pluginActions: await loadSizeDialogActions(locale),
    });
    if (choice === "remove") size.removeLargest();
    if (choice === "shrink") void size.shrink();
    if (choice !== null && typeof choice === "object") {
      void runPluginCommand(choice.plugin, { source: "sizeDialog", draftId: id });
    }
    return choice === "send";
  }

  function currentLetter(): Draft {
    const { schedule } = latest.current;
    return {
      ...toOutgoing(draft.current),
      sendAt: schedule ? new Date(schedule).toISOString() : null,
    };
  }

  /** The letter disappears at once, so that the next key acts on mail. It comes back if the core refuses it. */
  async function submitLetter(letter: Draft): Promise<void> {
    draft.isSending = true;
    const focused = document.activeElement as HTMLElement;
    flushSync(() => setIsSubmitted(true));
    try {
      await useStore.getState().sendDraft(letter);
    } catch (error) {
      draft.isSending = false;
      flushSync(() => setIsSubmitted(false));
      // The user may already be writing another letter.
      if (!isTextFieldFocused()) focused.focus();
      if (draft.findInStore()) throw error;
      // The compose window was closed in the meantime, so save the letter or it would be lost.
      await mail.compose.saveDraft(toStoredDraft(draft.current));
      useStore.getState().showToast(explainError(error));
    }
  }

  return { sending, isSubmitted, send };
}

function recipientError({ to, cc, bcc }: Draft, t: Translate): string | null {
  const recipients = [...to, ...cc, ...bcc];
  const invalid = recipients.find(({ email }) => !isValidEmail(email));
  if (invalid) return t("compose.invalidAddress", { email: invalid.email });
  return recipients.length === 0 ? t("compose.noRecipients") : null;
}

function timeError(schedule: string, t: Translate): string | null {
  return canSendAt(schedule) ? null : t("snooze.futureOnly");
}

/** Removes the error message once the user has solved the problem that it names. */
function useClearWhenSolved(problem: string | null, setError: SendingOptions["setError"]): void {
  useEffect(() => () => setError((shown) => (shown === problem ? null : shown)), [problem, setError]);
}
