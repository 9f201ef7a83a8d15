import { reuseUnchangedItems } from "./reuseUnchangedItems";
import { UNIFIED_INBOX } from "./state";
import type { GetStore, SetStore } from "./store";
import { findFolder } from "./views";

/** Actions that reload part of the state from the core. */
export interface RefreshActions {
  refreshAccounts(): Promise<void>;
  refreshFolders(accountId: string): Promise<void>;
  refreshLabels(): Promise<void>;
  /** Reloads the addresses of the known senders. */
  refreshKnown(): Promise<void>;
  /** Reloads how each account's Trash and Spam are cleaned up. */
  refreshAutoDelete(): Promise<void>;
  /** Loads the sent messages that are tracked. */
  loadTracked(): Promise<void>;
}

export function refreshActions(set: SetStore, get: GetStore): RefreshActions {
  /** Removes the mail of deleted folders from the list, whichever screen is shown. */
  function reloadWithoutDeletedFolders(): void {
    const { view, route, folders } = get();
    if (view.kind === "folder" && !findFolder(folders, view.folderId)) {
      get().setView(UNIFIED_INBOX);
      set({ route });
    } else get().loadMessages().catch(get().showFailure);
  }

  return {
    async refreshAccounts() {
      const accounts = await mail.accounts.list();
      const isThere = (accountId: string) => accounts.some(({ id }) => id === accountId);
      const hasLostAccount = get().accounts.some(({ id }) => !isThere(id));
      set(({ folders }) => ({
        accounts,
        folders: Object.fromEntries(Object.entries(folders).filter(([id]) => isThere(id))),
      }));
      if (hasLostAccount) reloadWithoutDeletedFolders();
      for (const { id } of accounts) {
        if (get().folders[id]) continue;
        // The account's server may have older mail for the list.
        set({ olderMailState: "idle" });
        void get().refreshFolders(id);
      }
    },

    async refreshFolders(accountId) {
      const list = await mail.folders.list(accountId);
      const ids = new Set(list.map(({ id }) => id));
      const hasLostFolder = get().folders[accountId]?.some(({ id }) => !ids.has(id));
      set(({ folders }) => ({ folders: { ...folders, [accountId]: list } }));
      if (hasLostFolder) reloadWithoutDeletedFolders();
    },

    async refreshLabels() {
      const fresh = await mail.labels.list();
      set(({ labels }) => ({ labels: reuseUnchangedItems(labels, fresh) }));
    },

    async refreshKnown() {
      const known = await mail.risk.known().catch(() => null);
      if (!known) return;
      const before = get().knownSenders;
      const after = new Set(known);
      const changed = after.size !== before.size || known.some((address) => !before.has(address));
      if (changed) set({ knownSenders: after });
    },

    async refreshAutoDelete() {
      const autoDelete = await mail.cleanup.status().catch(() => null);
      if (autoDelete) set({ autoDelete });
    },

    async loadTracked() {
      const list = await mail.tracking.list();
      set({
        tracked: Object.fromEntries(list.map((tracked) => [tracked.id, tracked])),
        trackedByMessageId: new Map(list.map((tracked) => [tracked.messageId, tracked])),
      });
    },
  };
}
