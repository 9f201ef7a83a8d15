import type { Draft } from "../../common/records/drafts";
import type { ReportContext } from "../../common/records/reports";
import type { AppSettings } from "../../common/records/settings";
import { rememberSection, type SettingsSection } from "../settings/sections";
import { applyDocumentTheme } from "../theme/documentTheme";
import type { AppRoute, InboxTab, NoticeAction, ViewState } from "./state";
import type { GetStore, SetStore, Store } from "./store";

const NOTICE_MS = 4000;
const NOTICE_WITH_BUTTON_MS = 8000;
const FLASH_MS = 2600;

export interface ScreenActions {
  /** What a mail action works on: the selection, else the open message. */
  currentIds(): string[];
  showToast(text: string, action?: NoticeAction | null, report?: ReportContext | null): void;
  setRoute(route: AppRoute): void;
  openSettings(section?: SettingsSection, focus?: string | null): void;
  setSettings(patch: Partial<AppSettings>): Promise<void>;
  applyTheme(): void;
  setShowWizard(open: boolean): void;
  setFeatureRequestOpen(open: boolean): void;
  openCompose(draft: Draft): void;
  updateCompose(draft: Draft): void;
  closeCompose(draftId: string): void;
  setSearch(query: string): void;
  openSnooze(ids?: string[]): void;
  closeSnooze(): void;
  closeBlock(): void;
  openMenu(menu: NonNullable<ViewState["menu"]>): void;
  closeMenu(): void;
  /** Lights up a tab for a moment. */
  flash(tab: InboxTab, n?: number): void;
  openReport(context?: ReportContext): Promise<void>;
  closeReport(): void;
  sortingBackground(): Promise<void>;
  sortingAck(): Promise<void>;
}

/** The account that a new message is written from. */
export function composeAccountId({ view, accounts, settings }: Store): string | null {
  const known = (id: string | null | undefined) => accounts.find((account) => account.id === id)?.id;
  return (
    (view.kind === "folder" ? known(view.accountId) : undefined) ??
    known(settings?.defaultSendAccountId) ??
    accounts[0]?.id ??
    null
  );
}

export function screenActions(set: SetStore, get: GetStore): ScreenActions {
  return {
    currentIds() {
      const { selectedIds, activeId } = get();
      if (selectedIds.length > 0) return selectedIds;
      return activeId === null ? [] : [activeId];
    },

    showToast(text, action = null, report = null) {
      set({ toast: text, toastAction: action, toastReport: report });
      setTimeout(
        () => {
          if (get().toast === text) set({ toast: null, toastAction: null, toastReport: null });
        },
        action || report ? NOTICE_WITH_BUTTON_MS : NOTICE_MS,
      );
    },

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
    setFeatureRequestOpen: (open) => set({ featureRequestOpen: open }),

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

    setSearch: (query) => set({ searchQuery: query }),

    openSnooze(ids = get().currentIds()) {
      if (ids.length > 0) set({ snoozeFor: ids });
    },
    closeSnooze: () => set({ snoozeFor: null }),
    closeBlock: () => set({ blockFor: null }),
    openMenu: (menu) => set({ menu }),
    closeMenu: () => set({ menu: null }),

    flash(tab, n = 1) {
      set({ flashTab: { tab, n } });
      setTimeout(() => {
        if (get().flashTab?.tab === tab) set({ flashTab: null });
      }, FLASH_MS);
    },

    async openReport(context = "settings") {
      if (get().reportFor) return;
      const shot = await mail.reports.capture().catch(() => null);
      set({
        reportFor: { context, shot },
        toast: null,
        toastAction: null,
        toastReport: null,
        menu: null,
      });
    },
    closeReport() {
      const shot = get().reportFor?.shot;
      if (shot) mail.reports.discard([shot.token]).catch(() => {});
      set({ reportFor: null });
    },

    sortingBackground: () => mail.sorting.background(),
    async sortingAck() {
      const { sorting } = get();
      if (sorting) set({ sorting: { ...sorting, summary: null, screen: false } });
      await mail.sorting.ack();
    },
  };
}
