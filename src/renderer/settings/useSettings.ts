import { type AppSettings, DEFAULT_SETTINGS } from "../../common/records/settings";
import { useStore } from "../store/store";
import { tellFailure } from "../toasts/tellFailure";

function save(patch: Partial<AppSettings>): void {
  useStore.getState().setSettings(patch).catch(tellFailure);
}

/** The settings, and what saves a change of them at once. */
export function useSettings(): { settings: AppSettings; save: (patch: Partial<AppSettings>) => void } {
  const settings = useStore((state) => state.settings) ?? DEFAULT_SETTINGS;
  return { settings, save };
}
