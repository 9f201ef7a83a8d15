import { useT } from "../../i18n/useT";
import { useStore } from "../../store/store";
import { SettingGroup } from "../SettingRow";
import { SettingToggle } from "../SettingToggle";

/** Controls the crash and usage data sent to the maker. `configured` says whether this build can send any. */
export function PrivacySection({ configured }: { configured: boolean }) {
  const t = useT();
  const hasPlugins = useStore((state) => state.features.plugins);
  return (
    <SettingGroup anchor="privacy">
      <SettingToggle anchor="privacyCrash" setting="telemetry.crashReports" />
      <SettingToggle anchor="privacyUsage" setting="telemetry.usage" />
      {hasPlugins && <SettingToggle anchor="privacyPlugins" setting="telemetry.plugins" />}
      <p className="py-3 text-xs text-muted">
        {t(configured ? "security.privacy.configured" : "security.privacy.notConfigured")}
      </p>
    </SettingGroup>
  );
}
