import type { Editor } from "@tiptap/core";
import { useEffect, useRef, useState } from "react";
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

/** Whether nothing was written in a new answer or forward, so that it has only what it came with. */
function isUntouchedAnswer({ wasChanged, current }: OpenDraft, { state }: Editor): boolean {
  const isNewAnswer = current.quoted !== undefined && !current.sendError;
  return isNewAnswer && !wasChanged && state.doc.firstChild?.textContent.trim() === "";
}

/**
 * Saves while the user writes, and once more when the compose window or the app closes. Returns the error for
 * as long as saving fails.
 */
export function useAutosave(openDraft: OpenDraft): string | null {
  const [failure, setFailure] = useState<unknown>(null);
  useEffect(() => {
    const save = (saving: Promise<void>) => void saving.then(() => setFailure(null), setFailure);
    const timer = setInterval(() => save(openDraft.saveChanges()), AUTOSAVE_MS);
    const saveAtEnd = () => save(openDraft.saveAtEnd());
    window.addEventListener("beforeunload", saveAtEnd);
    return () => {
      clearInterval(timer);
      window.removeEventListener("beforeunload", saveAtEnd);
      if (openDraft.findInStore()) return;
      openDraft.saveChanges().catch(showFailure);
      openDraft.isClosed = true;
      releasePictures(openDraft.current.id);
    };
  }, [openDraft]);
  return failure === null ? null : explainError(failure);
}

/** The two ways to close a letter without sending it: keep it as a draft, or discard it. */
export function useClosing(openDraft: OpenDraft, editor: Editor, setError: (message: string) => void) {
  const t = useT();
  const [closing, setClosing] = useState(false);
  /** Set synchronously, so that a held key can't close twice before the next render. */
  const isClosing = useRef(false);
  /** The draft's current state; undefined when there is nothing to keep. */
  const readDraftToKeep = (): Draft | undefined => {
    const entry = openDraft.findInStore();
    const last = entry && { ...entry, ...contentOf(editor) };
    if (!last || isUntouchedAnswer(openDraft, editor)) return undefined;
    return isWorthKeeping(last, editor) ? toStoredDraft(last) : undefined;
  };

  /** Calls off a send that is still waiting, and keeps everything that the user has added. */
  const close = async () => {
    if (isClosing.current) return;
    isClosing.current = true;
    openDraft.endSend();
    setClosing(openDraft.isChanging);
    try {
      if (await openDraft.finishSlowChanges()) await saveAndRemove();
    } catch (failure) {
      setError(explainError(failure));
    } finally {
      isClosing.current = false;
      setClosing(false);
    }
  };

  const saveAndRemove = async () => {
    // It was discarded meanwhile, and may be open again in a new window.
    if (!openDraft.findInStore()) return;
    const last = readDraftToKeep();
    // A letter that is being sent is stored by the send itself.
    if (last && !openDraft.isSending) {
      if (last.sendError) openDraft.patchWithoutSaving({ sendError: { ...last.sendError, isUnseen: false } });
      await openDraft.save({ push: true, isUnchanged: !openDraft.changed && !last.sendError });
      useStore.getState().showToast(t("compose.draftSaved"));
    } else openDraft.changed = false;
    useStore.getState().removeCompose(openDraft.current.id);
  };

  const discard = async () => {
    const last = openDraft.isSending ? undefined : readDraftToKeep();
    openDraft.changed = false;
    await useStore.getState().discardDraft(openDraft.current.id, last);
  };

  /** Says what the quit waits for. */
  const finishBeforeQuit = async () => {
    setClosing(openDraft.isChanging);
    await openDraft.finishBeforeQuit().finally(() => setClosing(false));
  };

  return { closing, close, discard, finishBeforeQuit };
}
