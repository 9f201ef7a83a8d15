import type { AppSettings } from "../../common/records/settings";
import { loadTexts } from "../i18n/t";
import { applyDocumentTheme } from "../theme/documentTheme";
import { type SettingsSection, saveLastSection } from "./settingsSections";
import type { GetStore, SetStore } from "./store";

export interface SettingsActions {
  /** Opens a settings page. `focus` is the id of the setting or signature to bring into view. */
  openSettings(section?: SettingsSection, focus?: string | null): void;
  /** Applies these settings to the page. */
  applySettings(settings: AppSettings): Promise<void>;
}

export function settingsActions(set: SetStore, get: GetStore): SettingsActions {
  return {
    openSettings(section = get().settingsSection, focus = null) {
      saveLastSection(section);
      set({ route: "settings", settingsSection: section, settingsFocus: focus });
    },

    async applySettings(settings) {
      await loadTexts(settings.locale);
      set({ settings });
      applyDocumentTheme(settings);
      const root = document.documentElement;
      root.dataset.density = settings.density;
      root.lang = settings.locale;
    },
  };
}
