import { composeAccountId } from "../store/screens";
import { useStore } from "../store/store";

/** Opens a new message; without an account the way to one. */
export async function composeNew(): Promise<void> {
  const store = useStore.getState();
  const accountId = composeAccountId(store);
  if (accountId === null) store.setShowWizard(true);
  else store.openCompose(await mail.compose.newDraft(accountId));
}

export async function composeFrom(messageId: string, mode: "reply" | "replyAll" | "forward"): Promise<void> {
  useStore.getState().openCompose(await mail.compose.quoteFor(messageId, mode));
}
