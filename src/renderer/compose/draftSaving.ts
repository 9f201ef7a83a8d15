import type { Editor } from "@tiptap/core";
import { useEffect, useState } from "react";
import type { Draft } from "../../common/records/drafts";
import { useT } from "../i18n/useT";
import { explainError } from "../store/explainError";
import { useStore } from "../store/store";
import { showFailure } from "../toasts/showFailure";
import { hasUserContent } from "./editor/hasUserContent";
import { contentOf } from "./editor/useComposeEditor";
import type { OpenDraft } from "./OpenDraft";
import { releasePictures } from "./pagePictures";
import { toStoredDraft } from "./toOutgoing";

const AUTOSAVE_MS = 3000;

/** Whether the draft has a recipient, a subject, a file, or any text besides its initial signature. */
function isWorthKeeping({ to, subject, attachments }: Draft, { state }: Editor): boolean {
  return to.length > 0 || subject !== "" || attachments.length > 0 || hasUserContent(state.doc);
}

/**
 * Saves while the user writes, and once more when the compose window or the app closes. Returns the error for
 * as long as saving fails.
 */
export function useAutosave(openDraft: OpenDraft): string | null {
  const [failure, setFailure] = useState<unknown>(null);
  useEffect(() => {
    const save = () => void openDraft.saveChanges().then(() => setFailure(null), setFailure);
    const timer = setInterval(save, AUTOSAVE_MS);
    window.addEventListener("beforeunload", save);
    return () => {
      clearInterval(timer);
      window.removeEventListener("beforeunload", save);
      if (openDraft.findInStore()) return;
      openDraft.saveChanges().catch(showFailure);
      releasePictures(openDraft.current, useStore.getState().composers);
    };
  }, [openDraft]);
  return failure === null ? null : explainError(failure);
}

/** The two ways to close a letter without sending it: keep it as a draft, or discard it. */
export function useClosing(openDraft: OpenDraft, editor: Editor, setError: (message: string) => void) {
  const t = useT();
  /** The draft's current state; undefined when there is nothing to keep. */
  const readDraftToKeep = (): Draft | undefined => {
    const entry = openDraft.findInStore();
    const last = entry && { ...entry, ...contentOf(editor) };
    return last && isWorthKeeping(last, editor) ? toStoredDraft(last) : undefined;
  };

  const close = async () => {
    await openDraft.waitForSlowChanges();
    const last = readDraftToKeep();
    // A letter that is being sent is stored by the send itself.
    if (last && !openDraft.isSending) {
      try {
        // `push` updates the copy on the server at once.
        await mail.compose.saveDraft(last, { push: true });
      } catch (failure) {
        return setError(explainError(failure));
      }
      useStore.getState().showToast(t("compose.draftSaved"));
    }
    openDraft.markUnchanged();
    useStore.getState().closeCompose(openDraft.current.id);
  };

  const discard = async () => {
    const last = openDraft.isSending ? undefined : readDraftToKeep();
    openDraft.markUnchanged();
    await useStore.getState().discardDraft(openDraft.current.id, last);
  };

  return { close, discard };
}
