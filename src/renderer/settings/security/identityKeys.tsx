import type { Account, Identity } from "../../../common/records/accounts";
import type { IdentityKeyBinding } from "../../../common/records/security";
import { useT } from "../../i18n/useT";
import { useStore } from "../../store/store";
import { saveIdentity } from "../saveIdentities";

export interface SendingIdentity {
  account: Account;
  identity: Identity;
}

export function useIdentities(): SendingIdentity[] {
  const accounts = useStore((state) => state.accounts);
  return accounts.flatMap((account) => account.identities.map((identity) => ({ account, identity })));
}

/** When mail from an address is signed and encrypted unasked. */
export function DefaultSwitches({
  from: { account, identity },
  method,
}: {
  from: SendingIdentity;
  method: "smime" | "pgp";
}) {
  const t = useT();
  const binding = identity[method];
  if (!binding) return null;
  const box = (key: keyof Omit<IdentityKeyBinding, "fingerprint">, label: string) => (
    <label className="flex items-center gap-2 text-sm">
      <input
        type="checkbox"
        className="accent-accent"
        checked={binding[key]}
        onChange={(event) =>
          void saveIdentity(account.id, identity.email, {
            [method]: { ...binding, [key]: event.target.checked },
          })
        }
      />
      {label}
    </label>
  );
  return (
    <>
      {box("signByDefault", t("security.signByDefault"))}
      {box("encryptByDefault", t("security.encryptByDefault"))}
    </>
  );
}
