import type { BlockSender } from "../../common/records/blocking";
import type { AppSettings } from "../../common/records/settings";
import { rememberSection, type SettingsSection } from "../settings/sections";
import { applyDocumentTheme } from "../theme/documentTheme";
import type { AppRoute, InboxTab, ViewState } from "./state";
import type { GetStore, SetStore } from "./store";

const FLASH_MS = 2600;

/** What stands on the screen, and how it looks. */
export interface ScreenActions {
  setRoute(route: AppRoute): void;
  openSettings(section?: SettingsSection, focus?: string | null): void;
  setSettings(patch: Partial<AppSettings>): Promise<void>;
  applyTheme(): void;
  setShowWizard(open: boolean): void;
  setSearch(query: string): void;
  openBlock(senders: BlockSender[]): void;
  closeBlock(): void;
  openMenu(menu: NonNullable<ViewState["menu"]>): void;
  closeMenu(): void;
  /** Lights up a tab for a moment. */
  flash(tab: InboxTab, n?: number): void;
  sortingAck(): Promise<void>;
}

export function screenActions(set: SetStore, get: GetStore): ScreenActions {
  return {
    setRoute: (route) => set({ route }),

    openSettings(section = get().settingsSection, focus = null) {
      rememberSection(section);
      set({ route: "settings", settingsSection: section, settingsFocus: focus });
    },

    async setSettings(patch) {
      set({ settings: await mail.settings.set(patch) });
      get().applyTheme();
      if (patch.inbox) get().setInboxTab("primary");
    },

    applyTheme() {
      const { settings } = get();
      applyDocumentTheme(settings);
      const root = document.documentElement;
      root.dataset.density = settings?.density ?? "comfortable";
      root.lang = settings?.locale === "th" ? "th" : "en";
    },

    setShowWizard: (open) => set({ showWizard: open }),
    setSearch: (query) => set({ searchQuery: query }),
    openBlock: (senders) => set({ blockFor: senders, menu: null }),
    closeBlock: () => set({ blockFor: null }),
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
