import { useState } from "react";
import type { Identity } from "../../../common/records/accounts";
import { displayAddress } from "../../format/addresses";
import { useT } from "../../i18n/useT";
import { editIdentity } from "../../store/edits";
import { useStore } from "../../store/store";
import { Select } from "../../ui/Select";
import { SettingGroup, SettingSwitch } from "../SettingRow";
import { SignatureStudio } from "./SignatureStudio";

const DEFAULT_USE = { newMessages: true, replies: true };

/** The signature of one sending address at a time. */
export function SignaturesPage() {
  const t = useT();
  const requestedKey = useStore((state) => state.settingsFocus);
  const accounts = useStore((state) => state.accounts);
  const { openSettings } = useStore.getState();
  const entries = accounts.flatMap((account) =>
    account.identities.map((identity) => ({
      key: `${account.id}:${identity.email}`,
      accountId: account.id,
      identity,
    })),
  );
  const [chosen, setChosen] = useState<string | null>(null);
  const [lastRequestedKey, setLastRequestedKey] = useState<string | null>(null);
  if (requestedKey !== lastRequestedKey) {
    setLastRequestedKey(requestedKey);
    if (entries.some(({ key }) => key === requestedKey)) setChosen(requestedKey);
  }
  const choose = (key: string) => {
    setChosen(key);
    // Clears the requested address, so that the same one can be requested again.
    openSettings("signatures");
  };
  const shown =
    entries.find(({ key }) => key === chosen) ??
    entries.find(({ identity }) => identity.isDefault) ??
    entries[0];
  if (!shown) return <p className="text-sm text-muted">{t("settings.sig.noAccounts")}</p>;

  const { key, accountId, identity } = shown;
  const save = (patch: Partial<Identity>) => void editIdentity(accountId, identity.email, () => patch);
  const use = identity.signatureUse ?? DEFAULT_USE;
  const changeUse = (patch: Partial<typeof DEFAULT_USE>) =>
    void editIdentity(accountId, identity.email, ({ signatureUse = DEFAULT_USE }) => ({
      signatureUse: { ...signatureUse, ...patch },
    }));
  return (
    <div data-setting={requestedKey === key ? key : "signature"} className="flex flex-col gap-5">
      <p className="-mt-2 text-xs text-pretty text-muted">{t("settings.signatureHint")}</p>
      {entries.length > 1 && (
        <Select
          label={t("settings.sig.identity")}
          className="h-9 self-start"
          value={key}
          options={entries.map((entry) => ({ value: entry.key, label: displayAddress(entry.identity) }))}
          onChange={choose}
        />
      )}
      <SignatureStudio key={key} accountId={accountId} identity={identity} onSave={save} />
      <SettingGroup>
        <SettingSwitch
          anchor="signatureNew"
          checked={use.newMessages}
          onChange={(newMessages) => changeUse({ newMessages })}
        />
        <SettingSwitch
          anchor="signatureReplies"
          checked={use.replies}
          onChange={(replies) => changeUse({ replies })}
        />
      </SettingGroup>
    </div>
  );
}
