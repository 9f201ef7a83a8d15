import type { MessageKey } from "../../common/i18n/english";
import type { AppSettings } from "../../common/records/settings";
import { useT } from "../i18n/useT";
import { editSettings } from "../store/edits";
import { SettingSelect } from "./SettingRow";
import type { SettingId } from "./settingTexts";
import { useSettings } from "./useSettings";

interface SettingChoiceProps<Name extends keyof AppSettings> {
  anchor: SettingId;
  setting: Name;
  choices: readonly (AppSettings[Name] & string)[];
}

/** The row of a setting with a few choices. Their texts are named after the setting, such as "settings.density.compact". */
export function SettingChoice<Name extends keyof AppSettings>({
  anchor,
  setting,
  choices,
}: SettingChoiceProps<Name>) {
  const t = useT();
  const value = useSettings()[setting] as AppSettings[Name] & string;
  const options = choices.map((choice) => ({
    value: choice,
    label: t(`settings.${setting}.${choice}` as MessageKey),
  }));
  const change = (chosen: string) => editSettings(() => ({ [setting]: chosen }));
  return <SettingSelect anchor={anchor} value={value} options={options} onChange={change} />;
}
