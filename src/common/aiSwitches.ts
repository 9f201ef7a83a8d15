import { type AiFeatureSwitches, type AiPreferences, DEFAULT_SETTINGS } from "./records/settings";

export type AiSwitch = keyof AiFeatureSwitches | "writingStyle" | "followUps" | "priorityInbox";

/** Whether an AI feature is on. All are off while AI itself is. */
export function aiSwitchOn(ai: AiPreferences, name: AiSwitch): boolean {
  if (!ai.enabled) return false;
  if (name === "writingStyle" || name === "followUps" || name === "priorityInbox") {
    return ai[name] === true;
  }
  return (ai.features ?? DEFAULT_SETTINGS.ai.features)[name] !== false;
}

/** Work that the user didn't ask for sends no mail off this computer until they have chosen where AI runs. */
export const canAiRunAutomatically = ({ choiceMade, mode, local }: AiPreferences): boolean =>
  choiceMade || (mode === "local" && local.engine === "builtin");
