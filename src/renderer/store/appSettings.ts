import type { AppSettings } from "../../common/records/settings";
import { rememberSection, type SettingsSection } from "../settings/sections";
import { applyDocumentTheme } from "../theme/documentTheme";
import type { GetStore, SetStore } from "./store";

export interface SettingsActions {
  openSettings(section?: SettingsSection, focus?: string | null): void;
  /** Saves a change and shows it at once. */
  setSettings(patch: Partial<AppSettings>): Promise<void>;
  applyTheme(): void;
}

export function settingsActions(set: SetStore, get: GetStore): SettingsActions {
  return {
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
  };
}
