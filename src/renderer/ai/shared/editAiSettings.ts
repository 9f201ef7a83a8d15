import type { AiKeySettings, AiLocalSettings, AiPreferences } from "../../../common/records/settings";
import { editSettingsPart } from "../../store/edits";

/** Changes the AI settings. Each change starts from the core's copy, so that two quick ones are both kept. */
export const editAiSettings = (
  change: Partial<AiPreferences> | ((ai: AiPreferences) => Partial<AiPreferences>),
) => editSettingsPart("ai", (ai) => (typeof change === "function" ? change(ai) : change));

export const editLocalAiSettings = (change: Partial<AiLocalSettings>) =>
  editAiSettings(({ local }) => ({ local: { ...local, ...change } }));

export const editAiKeySettings = (change: Partial<AiKeySettings>) =>
  editAiSettings(({ byok }) => ({ byok: { ...byok, ...change } }));
