import { type AppSettings, DEFAULT_SETTINGS } from "../../common/records/settings";
import { useStore } from "../store/store";

/** The current settings; `store/edits.ts` changes them. */
export const useSettings = (): AppSettings => useStore((state) => state.settings) ?? DEFAULT_SETTINGS;
