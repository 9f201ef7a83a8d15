import type { AppRoute, InboxTab, ViewState } from "./state";
import type { GetStore, SetStore } from "./store";

const FLASH_MS = 2600;

/** Actions that control what is on screen. */
export interface ScreenActions {
  setRoute(route: AppRoute): void;
  /** Opens or closes the account setup. */
  setShowWizard(open: boolean): void;
  /** Changes the text in the search field; `runSearch` searches for it. */
  setSearch(query: string): void;
  /** Opens the context menu of one or more messages. */
  openMenu(menu: NonNullable<ViewState["menu"]>): void;
  closeMenu(): void;
  /** Highlights a tab briefly because `n` messages moved into it. */
  flash(tab: InboxTab, n?: number): void;
  /** Closes the result of the first sorting, and tells the core that the user has seen it. */
  sortingAck(): Promise<void>;
}

export function screenActions(set: SetStore, get: GetStore): ScreenActions {
  return {
    setRoute: (route) => set({ route }),
    setShowWizard: (open) => set({ showWizard: open }),
    setSearch: (query) => set({ searchQuery: query }),
    openMenu: (menu) => set({ menu }),
    closeMenu: () => set({ menu: null }),

    flash(tab, n = 1) {
      set({ flashTab: { tab, n } });
      setTimeout(() => {
        if (get().flashTab?.tab === tab) set({ flashTab: null });
      }, FLASH_MS);
    },

    async sortingAck() {
      const { sorting } = get();
      if (sorting) set({ sorting: { ...sorting, summary: null, screen: false } });
      await mail.sorting.ack();
    },
  };
}
