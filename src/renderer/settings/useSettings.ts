import { type AppSettings, DEFAULT_SETTINGS } from "../../common/records/settings";
import { bridgeMessage } from "../store/bridgeError";
import { useStore } from "../store/store";

function save(patch: Partial<AppSettings>): void {
  const { setSettings, showToast } = useStore.getState();
  setSettings(patch).catch((error: unknown) => showToast(bridgeMessage(error)));
}

/** The settings, and what saves a change of them at once. */
export function useSettings(): { settings: AppSettings; save: (patch: Partial<AppSettings>) => void } {
  const settings = useStore((state) => state.settings) ?? DEFAULT_SETTINGS;
  return { settings, save };
}
