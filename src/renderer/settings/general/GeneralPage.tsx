import { useT } from "../../i18n/useT";
import { editSettings } from "../../store/edits";
import { SettingGroup, SettingSelect } from "../SettingRow";
import { useSettings } from "../useSettings";

export function GeneralPage() {
  const t = useT();
  const settings = useSettings();
  return (
    <SettingGroup>
      <SettingSelect
        anchor="language"
        value={settings.locale}
        options={(["en", "th"] as const).map((value) => ({ value, label: t(`settings.language.${value}`) }))}
        onChange={(locale) => editSettings(() => ({ locale }))}
      />
    </SettingGroup>
  );
}
