import type { TelemetrySettings } from "../../../common/records/settings";
import { useT } from "../../i18n/useT";
import { editSettingsPart } from "../../store/edits";
import { useStore } from "../../store/store";
import { SettingGroup, SettingSwitch } from "../SettingRow";
import { useSettings } from "../useSettings";

/** Controls the crash and usage data sent to the maker. `configured` says whether this build can send any. */
export function PrivacySection({ configured }: { configured: boolean }) {
  const t = useT();
  const { telemetry } = useSettings();
  const hasPlugins = useStore((state) => state.features.plugins);
  const change = (patch: Partial<TelemetrySettings>) => editSettingsPart("telemetry", () => patch);
  return (
    <SettingGroup anchor="privacy">
      <SettingSwitch
        anchor="privacyCrash"
        checked={telemetry.crashReports}
        onChange={(crashReports) => change({ crashReports })}
      />
      <SettingSwitch
        anchor="privacyUsage"
        checked={telemetry.usage}
        onChange={(usage) => change({ usage })}
      />
      {hasPlugins && (
        <SettingSwitch
          anchor="privacyPlugins"
          checked={telemetry.plugins !== false}
          onChange={(plugins) => change({ plugins })}
        />
      )}
      <p className="py-3 text-xs text-muted">
        {t(configured ? "security.privacy.configured" : "security.privacy.notConfigured")}
      </p>
    </SettingGroup>
  );
}
