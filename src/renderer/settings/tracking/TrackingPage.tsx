import { useT } from "../../i18n/useT";
import { editSettings } from "../../store/edits";
import { SettingGroup } from "../SettingRow";
import { SettingTextField } from "../SettingTextField";
import { useSettings } from "../useSettings";

export function TrackingPage() {
  const t = useT();
  const settings = useSettings();
  return (
    <>
      <SettingGroup>
        <SettingTextField
          wide
          anchor="trackingUrl"
          value={settings.trackingServiceUrl}
          onSave={(trackingServiceUrl) => editSettings(() => ({ trackingServiceUrl }))}
        />
      </SettingGroup>
      <div className="flex flex-col gap-2 text-xs text-pretty text-muted">
        <p>{t("settings.trackingNote")}</p>
        <p>{t("settings.trackingPerAccount")}</p>
      </div>
    </>
  );
}
