import { debounced } from "./debounced";
import type { GetStore, SetStore } from "./store";
import { isSearch, messageRole } from "./views";

/** Keeps the list and the sidebar up to date. */
export function subscribeToMailbox(set: SetStore, get: GetStore, reloadListSoon: () => void): void {
  const refreshFoldersSoon = debouncedByAccount((accountId) => {
    void get().refreshFolders(accountId);
    // Newly sent mail adds to the known senders.
    void get().refreshKnown();
  });
  /** Labels have unread counts too. These span all accounts, so one refresh covers them all. */
  const refreshLabelsSoon = debounced(() => {
    if (get().labels.length > 0) void get().refreshLabels();
  });

  mail.on("messages:changed", ({ accountId, folderId }) => {
    refreshFoldersSoon(accountId);
    refreshLabelsSoon();
    const { view, folders } = get();
    if (isSearch(view)) return;
    // A new reply in Sent clears the original's "needs reply" mark, whichever folder that is in.
    const isSent = messageRole({ accountId, folderId }, folders) === "sent";
    if (view.kind !== "folder" || view.folderId === folderId || isSent) reloadListSoon();
  });
  mail.on("ai:labels", () => {
    if (get().view.kind === "priority") reloadListSoon();
  });
  mail.on("folders:changed", ({ accountId }) => void get().refreshFolders(accountId));
  mail.on("labels:changed", () => void get().refreshLabels());
  mail.on("accounts:changed", () => {
    void get().refreshAccounts();
    void get().refreshAutoDelete();
  });
  mail.on("cleanup:changed", () => void get().refreshAutoDelete());
  mail.on("sync:status", ({ accountId, status }) => {
    set(({ syncStatus }) => ({ syncStatus: { ...syncStatus, [accountId]: status } }));
  });
  mail.on("bulk:progress", (progress) => get().onBulkProgress(progress));
}

/** Like `debounced`, with a timer for each account. */
function debouncedByAccount(run: (accountId: string) => void): (accountId: string) => void {
  const runs = new Map<string, () => void>();
  return (accountId) => {
    const runSoon = runs.get(accountId) ?? debounced(() => run(accountId));
    runs.set(accountId, runSoon);
    runSoon();
  };
}
