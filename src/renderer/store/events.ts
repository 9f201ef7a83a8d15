import { isAiming } from "./aiming";
import { handleSortingState, subscribeToNotices } from "./backgroundNotices";
import { subscribeToQuit } from "./composing";
import { debounced } from "./debounced";
import { subscribeToMailbox } from "./mailboxEvents";
import { subscribeToRequestsToOpen } from "./requestsToOpen";
import { subscribeToSending } from "./sendingEvents";
import type { GetStore, SetStore } from "./store";

/** Keeps the store up to date with the core's events for the lifetime of the page. */
export function subscribeToCore(set: SetStore, get: GetStore): void {
  const reloadList = () => {
    // If new mail pushed the rows down now, the user's click would hit another one.
    if (isAiming()) reloadListSoon();
    else void get().loadMessages();
  };
  const reloadListSoon = debounced(reloadList);
  // Not debounced: the servers may go on finding more for a minute.
  mail.on("messages:found", reloadList);
  subscribeToMailbox(set, get, reloadListSoon);
  subscribeToSending(set, get);
  subscribeToQuit();
  subscribeToNotices(set, get);
  const runWaitingRequest = subscribeToRequestsToOpen(set, get);

  mail.on("lock:changed", ({ locked }) => {
    set({ locked });
    if (locked) return;
    runWaitingRequest();
    if (!get().booted) return;
    reloadAllButList(set, get);
    reloadListSoon();
  });
}

/** Reloads everything that missed events may have changed, except the list. */
export function reloadAllButList(set: SetStore, get: GetStore): void {
  void get().refreshAccounts();
  for (const { id } of get().accounts) void get().refreshFolders(id);
  void get().refreshLabels();
  void get().refreshAutoDelete();
  // Known senders are people whom the user has written to, answered or keeps in an address book.
  void get().refreshKnown();
  void get().loadTracked();
  // The problem reports that the user has sent, and those that are waiting to be sent.
  void get().refreshReports();
  void mail.sorting.status().then((state) => handleSortingState(state, set, get));
}
