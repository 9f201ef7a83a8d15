import { useT } from "../../i18n/useT";
import { editSettings } from "../../store/edits";
import { SettingGroup, SettingSelect } from "../SettingRow";
import { SettingToggle } from "../SettingToggle";
import { useSettings } from "../useSettings";

export function ReadingPage() {
  const t = useT();
  const settings = useSettings();
  return (
    <SettingGroup>
      <SettingSelect
        anchor="remoteImages"
        value={settings.images}
        options={(["block", "allow"] as const).map((value) => ({
          value,
          label: t(`settings.images.${value}`),
        }))}
        onChange={(images) => editSettings(() => ({ images }))}
      />
      <SettingSelect
        anchor="darkMail"
        value={settings.darkMail}
        options={(["adapt", "light"] as const).map((value) => ({
          value,
          label: t(`settings.darkMail.${value}`),
        }))}
        onChange={(darkMail) => editSettings(() => ({ darkMail }))}
      />
      <SettingToggle anchor="riskWarnings" setting="riskWarnings" />
    </SettingGroup>
  );
}
