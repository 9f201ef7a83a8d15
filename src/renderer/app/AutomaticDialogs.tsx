import { useEffect, useState } from "react";
import { Intro } from "../introduction/Intro";
import { checkIntro, useIntro } from "../introduction/intro";
import { WhatsNew } from "../introduction/WhatsNew";
import { checkNews, useWhatsNew } from "../introduction/whatsNew";
import { isSortingFinished } from "../status/sortingPercent";
import { useStore } from "../store/store";
import { isWriting } from "../ui/isWriting";
import { isModalOpen } from "../ui/openModals";
import { UpdatePrompt } from "../updates/UpdatePrompt";
import { updatePromptFor } from "../updates/updatePromptFor";
import { followUpdates, useUpdates } from "../updates/updateStatus";

const LOOK_MS = 500;

/**
 * What comes before the mail without being asked for, one at a time and in this order: the lock, the first account, the
 * first sorting, the introduction, an update, what is new. Nothing of it comes while the user answers a dialog or
 * writes: the next key would press its button; nor while the last change can be undone: it would cover that.
 */
export function AutomaticDialogs() {
  useNews();
  const isTaken = useStore(
    ({ locked, showWizard, sorting }) =>
      locked ||
      showWizard ||
      (sorting?.screen === true && (sorting.phase === "sorting" || isSortingFinished(sorting))),
  );
  const intro = useIntro(({ open }) => open);
  const { status, engaged } = useUpdates();
  const prompt = updatePromptFor(status, engaged);
  const news = useWhatsNew(({ open }) => open !== null);

  const next = intro ? "intro" : prompt ? "update" : news ? "news" : null;
  const isWelcome = useQuietMoment(isTaken ? null : next);
  if (!isWelcome) return null;
  if (intro) return <Intro />;
  return prompt ? <UpdatePrompt prompt={prompt} /> : <WhatsNew />;
}

/** Keeps up with what there is to tell. The core says nothing of it while the app is locked. */
function useNews(): void {
  const hasAccount = useStore((state) => state.accounts.length > 0);
  const locked = useStore((state) => state.locked);
  useEffect(followUpdates, []);
  useEffect(() => {
    if (hasAccount && !locked) void checkIntro();
  }, [hasAccount, locked]);
  useEffect(() => {
    if (!locked) void checkNews();
  }, [locked]);
}

/** True from the first moment in which something wanted disturbs nobody, until nothing is wanted. */
function useQuietMoment(wanted: string | null): boolean {
  const [welcome, setWelcome] = useState<string | null>(null);
  useEffect(() => {
    setWelcome(null);
    if (!wanted) return;
    const look = () => {
      if (isModalOpen() || isWriting() || useStore.getState().undo) return;
      setWelcome(wanted);
      clearInterval(timer);
    };
    const timer = setInterval(look, LOOK_MS);
    look();
    return () => clearInterval(timer);
  }, [wanted]);
  return wanted !== null && welcome === wanted;
}
