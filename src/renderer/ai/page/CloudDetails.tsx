import { useT } from "../../i18n/useT";
import { SettingGroup } from "../../settings/SettingRow";
import { SettingTextField } from "../../settings/SettingTextField";
import { useSettings } from "../../settings/useSettings";
import { editAiSettings } from "../shared/editAiSettings";
import { TestRow } from "./TestRow";

/** The details of the vendor's cloud gateway. */
export function CloudDetails() {
  const t = useT();
  const { gatewayUrl } = useSettings().ai;
  return (
    <div>
      <SettingGroup>
        <SettingTextField
          anchor={null}
          label={t("aip.nuvelo.endpoint")}
          hint={t("ai.gatewayUrlHint")}
          value={gatewayUrl}
          placeholder={gatewayUrl}
          onSave={(address) => address && void editAiSettings({ gatewayUrl: address })}
        />
      </SettingGroup>
      <TestRow />
    </div>
  );
}
