import { useEffect, useState } from "react";
import { Intro } from "../introduction/Intro";
import { openIntroIfDue, useIntro } from "../introduction/introStore";
import { WhatsNew } from "../introduction/WhatsNew";
import { openNewsIfAny, useWhatsNew } from "../introduction/whatsNewStore";
import { isSortingFinished } from "../status/sortingPercent";
import { useStore } from "../store/store";
import { isTextFieldFocused } from "../ui/isTextField";
import { isModalOpen } from "../ui/openModals";
import { UpdatePrompt } from "../updates/UpdatePrompt";
import { updatePromptFor } from "../updates/updatePromptFor";
import { subscribeToUpdates, useUpdates } from "../updates/updateStatus";

const POLL_MS = 500;

/**
 * Shows the screens that open automatically, one at a time and in this order: the lock, account setup, the
 * first sorting, the introduction, an update, "What's new". They wait while the user is answering a dialog or
 * typing, since the next key would press their button, and while the last change can be undone, since they
 * would cover the Undo notice.
 */
export function AutomaticDialogs() {
  useDueDialogs();
  const isScreenTaken = useStore(
    ({ locked, showWizard, sorting }) =>
      locked ||
      showWizard ||
      (sorting?.screen === true && (sorting.phase === "sorting" || isSortingFinished(sorting))),
  );
  const isIntroOpen = useIntro(({ open }) => open);
  const { status, requestedVersion } = useUpdates();
  const prompt = updatePromptFor(status, requestedVersion);
  const isNewsOpen = useWhatsNew(({ mode }) => mode !== null);

  const next = isIntroOpen ? "intro" : prompt ? "update" : isNewsOpen ? "news" : null;
  const canOpen = useQuietMoment(isScreenTaken ? null : next);
  if (!canOpen) return null;
  if (isIntroOpen) return <Intro />;
  return prompt ? <UpdatePrompt prompt={prompt} /> : <WhatsNew />;
}

/** Keeps track of which of these dialogs are due. The core doesn't report that while the app is locked. */
function useDueDialogs(): void {
  const hasAccount = useStore((state) => state.accounts.length > 0);
  const locked = useStore((state) => state.locked);
  useEffect(subscribeToUpdates, []);
  useEffect(() => {
    if (hasAccount && !locked) void openIntroIfDue();
  }, [hasAccount, locked]);
  useEffect(() => {
    if (!locked) void openNewsIfAny();
  }, [locked]);
}

/**
 * Turns true as soon as the wanted dialog wouldn't interrupt the user, and stays true until none is wanted.
 */
function useQuietMoment(wanted: string | null): boolean {
  const [opened, setOpened] = useState<string | null>(null);
  useEffect(() => {
    setOpened(null);
    if (!wanted) return;
    const poll = () => {
      if (isModalOpen() || isTextFieldFocused() || useStore.getState().undo) return;
      setOpened(wanted);
      clearInterval(timer);
    };
    const timer = setInterval(poll, POLL_MS);
    poll();
    return () => clearInterval(timer);
  }, [wanted]);
  return wanted !== null && opened === wanted;
}
