import { useT } from "../i18n/useT";
import { SettingGroup, SettingSelect, SettingSwitch } from "./SettingRow";
import { useSettings } from "./useSettings";

export function GeneralPage() {
  const t = useT();
  const { settings, save } = useSettings();
  const notify = (patch: Partial<typeof settings.notifications>) =>
    save({ notifications: { ...settings.notifications, ...patch } });
  return (
    <SettingGroup>
      <SettingSelect
        anchor="language"
        label={t("settings.language")}
        value={settings.locale}
        options={(["en", "th"] as const).map((value) => ({ value, label: t(`settings.language.${value}`) }))}
        onChange={(locale) => save({ locale })}
      />
      <SettingSwitch
        anchor="keepRunning"
        label={t("settings.keepRunning")}
        hint={t("settings.keepRunningHint")}
        checked={settings.notifications.keepRunning}
        onChange={(keepRunning) => notify({ keepRunning })}
      />
    </SettingGroup>
  );
}
