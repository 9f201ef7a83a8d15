import { create } from "zustand";
import type { Draft } from "../../common/records/drafts";
import { useStore } from "../store/store";

/** How many messages still wait to be sent when a restart was asked for; null when nothing is asked. */
export const useSendFirst = create<{ pending: number | null }>(() => ({ pending: null }));

function hasContent(draft: Draft): boolean {
  const people = draft.to.length + draft.cc.length + draft.bcc.length;
  return people + draft.attachments.length > 0 || draft.subject.trim() !== "" || draft.text.trim() !== "";
}

/** Restarts into the downloaded update once open drafts are safe; asks first when messages wait to be sent. */
export async function requestRestart(): Promise<void> {
  try {
    const drafts = useStore.getState().composers.filter(hasContent);
    await Promise.all(drafts.map((draft) => mail.compose.saveDraft(draft)));
    const { started, pendingSends } = await mail.security.updateInstall({ sendNow: false });
    if (!started && pendingSends > 0) useSendFirst.setState({ pending: pendingSends });
  } catch {
    // The update stays ready, and the notice offers the restart again.
  }
}

export function sendAndRestart(): void {
  useSendFirst.setState({ pending: null });
  mail.security.updateInstall({ sendNow: true }).catch(() => {});
}
