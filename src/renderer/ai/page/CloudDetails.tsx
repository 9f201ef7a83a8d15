import { useT } from "../../i18n/useT";
import { SavedText } from "../../settings/SavedText";
import { SettingGroup } from "../../settings/SettingRow";
import { useSettings } from "../../settings/useSettings";
import { editAi } from "../shared/editAi";
import { TestRow } from "./TestRow";

/** The details of the vendor's cloud gateway. */
export function CloudDetails() {
  const t = useT();
  const { gatewayUrl } = useSettings().ai;
  return (
    <div>
      <SettingGroup>
        <SavedText
          anchor="gatewayUrl"
          label={t("aip.nuvelo.endpoint")}
          hint={t("ai.gatewayUrlHint")}
          value={gatewayUrl}
          placeholder={gatewayUrl}
          onSave={(address) => address && void editAi({ gatewayUrl: address })}
        />
      </SettingGroup>
      <TestRow />
    </div>
  );
}
