import { Fragment, type ReactNode } from "react";
import type { Account, Identity } from "../../../common/records/accounts";
import type { IdentityKeyBinding } from "../../../common/records/security";
import { useT } from "../../i18n/useT";
import { editIdentity } from "../../store/edits";
import { useStore } from "../../store/store";

export interface SendingIdentity {
  account: Account;
  identity: Identity;
}

/** The addresses that the user sends from, one below the other. */
export function SendingIdentityList({ children }: { children: (from: SendingIdentity) => ReactNode }) {
  const t = useT();
  const accounts = useStore((state) => state.accounts);
  if (accounts.length === 0) return <p className="text-sm text-muted">{t("settings.sig.noAccounts")}</p>;
  return (
    <div className="divide-y rounded-lg border px-4">
      {accounts.map((account) =>
        account.identities.map((identity) => (
          <Fragment key={`${account.id}:${identity.email}`}>{children({ account, identity })}</Fragment>
        )),
      )}
    </div>
  );
}

/** A sending address with a summary of its key or certificate, and the actions for it. */
export function IdentityKeyRow({
  identity: { name, email },
  detail,
  children,
}: {
  identity: Identity;
  detail?: string;
  children: ReactNode;
}) {
  return (
    <fieldset aria-label={email} className="flex min-w-0 flex-wrap items-center gap-x-4 gap-y-2 py-2.5">
      <div className="min-w-48 flex-1">
        <p className="truncate text-sm font-medium">{name || email}</p>
        <p className="text-xs break-words text-muted">
          {name && email}
          {name && detail && " · "}
          <span className="font-mono text-2xs">{detail}</span>
        </p>
      </div>
      {children}
    </fieldset>
  );
}

/** The switches that sign and encrypt mail from an address by default. */
export function SignAndEncryptDefaults({
  from: { account, identity },
  method,
}: {
  from: SendingIdentity;
  method: "smime" | "pgp";
}) {
  const t = useT();
  const binding = identity[method];
  if (!binding) return null;
  const renderCheckbox = (key: keyof Omit<IdentityKeyBinding, "fingerprint">, label: string) => (
    <label className="flex items-center gap-2 text-sm">
      <input
        type="checkbox"
        checked={binding[key] === true}
        // Read `checked` now: the edit runs later, when the checkbox shows the stored value again.
        onChange={({ target: { checked } }) =>
          void editIdentity(account.id, identity.email, ({ [method]: now }) => ({
            [method]: now && { ...now, [key]: checked },
          }))
        }
      />
      {label}
    </label>
  );
  return (
    <>
      {renderCheckbox("signByDefault", t("security.signByDefault"))}
      {renderCheckbox("encryptByDefault", t("security.encryptByDefault"))}
    </>
  );
}
