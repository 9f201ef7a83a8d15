import type { Draft } from "../../common/records/drafts";
import { t } from "../i18n/t";
import { explainError } from "./explainError";
import type { GetStore, SetStore, Store } from "./store";

type Answer = "reply" | "replyAll" | "forward";

/** The compose windows, from the first word to the sending. */
export interface ComposeActions {
  /** Opens a new message; without an account the way to one. */
  composeNew(): Promise<void>;
  composeAnswer(messageId: string, answer: Answer): Promise<void>;
  /** Goes on with the draft behind a message of a Drafts folder. */
  editDraft(messageId: string): Promise<void>;
  reopenDraft(draftId: string): Promise<void>;
  openCompose(draft: Draft): void;
  updateCompose(draft: Draft): void;
  closeCompose(draftId: string): void;
  /** Fails with the reason when the message can't be sent; the compose window then stays open. */
  sendDraft(draft: Draft): Promise<void>;
}

/** The account that a new message is written from. */
function sendingAccountId({ view, accounts, settings }: Store): string | undefined {
  const known = (id: string | null | undefined) => accounts.find((account) => account.id === id)?.id;
  const shown = view.kind === "folder" ? known(view.accountId) : undefined;
  return shown ?? known(settings?.defaultSendAccountId) ?? accounts[0]?.id;
}

/** Plug-ins have a word before a message leaves. */
async function askPlugins(draft: Draft): Promise<void> {
  const verdict = await mail.plugins.beforeSend(draft);
  if (verdict.allow) return;
  throw new Error(t("plugins.vetoed", { name: verdict.pluginName, reason: verdict.reason }));
}

export function composeActions(set: SetStore, get: GetStore): ComposeActions {
  return {
    async composeNew() {
      const accountId = sendingAccountId(get());
      if (accountId) get().openCompose(await mail.compose.newDraft(accountId));
      else get().setShowWizard(true);
    },

    async composeAnswer(messageId, answer) {
      get().openCompose(await mail.compose.quoteFor(messageId, answer));
    },

    async editDraft(messageId) {
      try {
        get().openCompose(await mail.compose.openDraft(messageId));
      } catch (error) {
        get().showToast(explainError(error));
      }
    },

    async reopenDraft(draftId) {
      const draft = await mail.compose.getDraft(draftId);
      if (draft) get().openCompose(draft);
    },

    openCompose(draft) {
      const { composers } = get();
      if (!composers.some((open) => open.id === draft.id)) set({ composers: [...composers, draft] });
    },
    updateCompose(draft) {
      set({ composers: get().composers.map((open) => (open.id === draft.id ? draft : open)) });
    },
    closeCompose(draftId) {
      set({ composers: get().composers.filter((open) => open.id !== draftId) });
    },

    async sendDraft(draft) {
      if (get().features.plugins) await askPlugins(draft);
      const { undoUntil } = await mail.compose.send(draft);
      get().closeCompose(draft.id);
      const label = t(draft.sendAt ? "undo.scheduled" : "undo.sending");
      if (undoUntil) {
        const onUndo = async () => {
          if (await mail.compose.cancelSend(draft.id)) await get().reopenDraft(draft.id);
        };
        set({ undo: { label, until: Date.parse(undoUntil), onUndo } });
      } else if (draft.sendAt) {
        // What leaves at once is told by the core, perhaps before its answer comes.
        get().showToast(label);
      }
    },
  };
}
