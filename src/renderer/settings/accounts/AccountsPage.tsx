import { Plus } from "lucide-react";
import { displayAddress } from "../../format/addresses";
import { useT } from "../../i18n/useT";
import { editSettings } from "../../store/edits";
import { useStore } from "../../store/store";
import { Button } from "../../ui/Button";
import { SettingGroup, SettingSelect } from "../SettingRow";
import { useSettings } from "../useSettings";
import { AccountCard } from "./AccountCard";

export function AccountsPage() {
  const t = useT();
  const accounts = useStore((state) => state.accounts);
  const setShowWizard = useStore((state) => state.setShowWizard);
  const settings = useSettings();
  const sender = accounts.find(({ id }) => id === settings.defaultSendAccountId) ?? accounts[0];
  return (
    <>
      {accounts.length > 1 && (
        <SettingGroup>
          <SettingSelect
            anchor="defaultSendAccount"
            value={sender!.id}
            options={accounts.map(({ id, displayName, email }) => ({
              value: id,
              label: displayAddress({ name: displayName, email }),
            }))}
            onChange={(defaultSendAccountId) => editSettings(() => ({ defaultSendAccountId }))}
          />
        </SettingGroup>
      )}
      <div data-setting="accounts" className="flex flex-col gap-4 pb-4">
        {accounts.length === 0 && <p className="text-sm text-muted">{t("settings.sig.noAccounts")}</p>}
        {accounts.map((account) => (
          <AccountCard key={account.id} account={account} />
        ))}
      </div>
      <Button icon={Plus} onClick={() => setShowWizard(true)}>
        {t("sidebar.addAccount")}
      </Button>
    </>
  );
}
