import type { AppSettings } from "../../common/records/settings";
import { editSettings } from "../store/edits";
import { type RowText, SettingSwitch } from "./SettingRow";
import { useSettings } from "./useSettings";

type FlagIn<Part> = { [Name in keyof Part]: Part[Name] extends boolean ? Name : never }[keyof Part] & string;
/** A setting that is on or off, such as "riskWarnings", or "updates.autoCheck" within a part of the settings. */
type Flag =
  | FlagIn<AppSettings>
  | { [Part in keyof AppSettings]: `${Part}.${FlagIn<AppSettings[Part]>}` }[keyof AppSettings];

type SettingToggleProps = RowText & {
  setting: Flag;
  /** What the switch shows while the setting has no effect. */
  checked?: boolean;
  disabled?: boolean;
};

/** The row of a setting that is on or off. */
export function SettingToggle({ setting, ...row }: SettingToggleProps) {
  const settings = useSettings();
  const [name, flag] = setting.split(".") as [keyof AppSettings, string?];
  const value = settings[name] as boolean | Record<string, boolean>;
  return (
    <SettingSwitch
      checked={typeof value === "object" ? value[flag!]! : value}
      onChange={(on) =>
        editSettings((now) => ({ [name]: flag ? { ...(now[name] as object), [flag]: on } : on }))
      }
      {...row}
    />
  );
}
