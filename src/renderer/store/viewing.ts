import { FRESH_LIST, type InboxTab, type MailView, UNIFIED_INBOX } from "./state";
import type { GetStore, SetStore } from "./store";
import { isSearch } from "./views";

/** Actions that choose what the message list shows. */
export interface ViewingActions {
  setView(view: MailView): void;
  setInboxTab(tab: InboxTab): void;
  runSearch(): void;
}

export function viewingActions(set: SetStore, get: GetStore): ViewingActions {
  return {
    setView(view) {
      get().releaseKept();
      // If the query stayed in the search field, it would seem to filter the folder too.
      const searchQuery = isSearch(view) ? get().searchQuery : "";
      set({ ...FRESH_LIST, view, searchQuery, route: "mail", inboxTab: "primary" });
      get().loadMessages().catch(get().showFailure);
    },

    setInboxTab(tab) {
      get().releaseKept();
      set({ ...FRESH_LIST, inboxTab: tab });
      get().loadMessages().catch(get().showFailure);
    },

    runSearch() {
      const query = get().searchQuery.trim();
      get().setView(query ? { kind: "search", query } : UNIFIED_INBOX);
    },
  };
}
