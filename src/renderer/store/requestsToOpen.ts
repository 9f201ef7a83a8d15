import { t } from "../i18n/t";
import { isLockedError } from "./explainError";
import { UNIFIED_INBOX } from "./state";
import type { GetStore, SetStore } from "./store";

type RequestToOpen = () => Promise<void>;

/**
 * Opens a message or a draft when the core asks for it, mostly because its notification was clicked. Nothing
 * can be read while the app is locked, so the newest request waits; call the returned function after unlocking
 * to run it.
 */
export function subscribeToRequestsToOpen(set: SetStore, get: GetStore): () => void {
  let waiting: RequestToOpen | null = null;

  mail.on("notify:open", ({ messageId }) => runRequest(() => openMessage(messageId, set, get)));
  mail.on("draft:open", ({ draftId }) => runRequest(() => openDraft(draftId, set, get)));

  async function runRequest(request: RequestToOpen): Promise<void> {
    if (get().locked) {
      waiting = request;
      return;
    }
    waiting = null;
    try {
      await request();
    } catch (error) {
      if (isLockedError(error)) waiting = request;
      else get().showFailure(error);
    }
  }

  return function runWaitingRequest() {
    if (waiting) void runRequest(waiting);
  };
}

async function openMessage(messageId: string, set: SetStore, get: GetStore): Promise<void> {
  const isListed = () => get().messages.some((row) => row.id === messageId);
  set({ route: "mail" });
  if (!isListed()) {
    get().setView(UNIFIED_INBOX);
    await get().loadMessages();
    // The next key would hit this message in place of the one that the user has opened meanwhile.
    if (get().activeId !== null) return;
  }
  get().setActive(messageId);
  // A message from another tab or folder is added to the list only because it is open.
  if (!isListed()) await get().loadMessages();
  if (get().activeId === null) get().showToast(t("failed.messageGone"));
}

async function openDraft(draftId: string, set: SetStore, get: GetStore): Promise<void> {
  set({ route: "mail" });
  await get().reopenDraft(draftId);
}
