import type { AiKeySettings, AiLocalSettings, AiPreferences } from "../../../common/records/settings";
import { editSettingsPart } from "../../store/edits";

/** Changes the AI settings. Each change starts from the core's copy, so that two quick ones are both kept. */
export const editAi = (change: Partial<AiPreferences> | ((ai: AiPreferences) => Partial<AiPreferences>)) =>
  editSettingsPart("ai", (ai) => (typeof change === "function" ? change(ai) : change));

export const editLocalAi = (change: Partial<AiLocalSettings>) =>
  editAi(({ local }) => ({ local: { ...local, ...change } }));

export const editKeySettings = (change: Partial<AiKeySettings>) =>
  editAi(({ byok }) => ({ byok: { ...byok, ...change } }));
