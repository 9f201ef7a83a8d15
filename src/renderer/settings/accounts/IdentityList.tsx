import { Plus, Trash2 } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import type { MessageKey } from "../../../common/i18n/english";
import type { Account, Identity } from "../../../common/records/accounts";
import { isValidEmail } from "../../format/addresses";
import { useT } from "../../i18n/useT";
import { editAccount, editIdentity } from "../../store/edits";
import { useStore } from "../../store/store";
import { askConfirm } from "../../ui/ask";
import { Button } from "../../ui/Button";
import { Chip } from "../../ui/Chip";
import { Form } from "../../ui/Form";
import { IconButton } from "../../ui/IconButton";
import { onEscape } from "../../ui/onEscape";
import { TextField } from "../../ui/TextField";
import { SettingRow } from "../SettingRow";
import { SaveOnBlurInput } from "../SettingTextField";

const isSame = (one: string, other: string) => one.trim().toLowerCase() === other.trim().toLowerCase();

function aliasProblemKey(address: string, others: readonly Identity[]): MessageKey | null {
  if (!isValidEmail(address)) return "settings.aliasInvalid";
  return others.some((one) => isSame(one.email, address)) ? "settings.aliasExists" : null;
}

/** The addresses that an account sends as. */
export function IdentityList({ account }: { account: Account }) {
  const t = useT();
  const [adding, setAdding] = useState(false);
  return (
    <SettingRow anchor="identities">
      <div className="w-full space-y-2">
        <div className="divide-y rounded-md border px-3">
          {account.identities.map((identity, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a row must stay while its address is edited
            <IdentityRow key={index} account={account} identity={identity} />
          ))}
        </div>
        {adding ? (
          <AliasForm account={account} onClose={() => setAdding(false)} />
        ) : (
          <Button size="sm" icon={Plus} onClick={() => setAdding(true)}>
            {t("settings.addAlias")}
          </Button>
        )}
      </div>
    </SettingRow>
  );
}

function IdentityRow({ account, identity }: { account: Account; identity: Identity }) {
  const t = useT();
  const { email, name, isDefault } = identity;
  const isPrimary = isSame(email, account.email);
  /**
   * The address including an edit that is still being saved. A click on a button first blurs the field and starts that
   * edit, so the button must already use the new address.
   */
  const latest = useRef(email);
  useEffect(() => {
    latest.current = email;
  }, [email]);
  const makeDefault = (email: string) =>
    editAccount(account.id, ({ identities }) => ({
      identities: identities.map((one) => ({ ...one, isDefault: one.email === email })),
    }));
  const remove = async (email: string) => {
    if (!(await askConfirm(t("settings.confirmRemoveIdentity", { email }), t("common.remove")))) return;
    // If this was the default, the core makes the account's own address the default.
    await editAccount(account.id, ({ identities }) => ({
      identities: identities.filter((one) => one.email !== email),
    }));
  };
  const changeAddress = async (newEmail: string) => {
    const previousEmail = latest.current;
    if (isSame(newEmail, previousEmail)) return;
    const others = account.identities.filter((one) => one !== identity);
    const problem = aliasProblemKey(newEmail, others);
    if (problem) return useStore.getState().showToast(t(problem));
    latest.current = newEmail;
    if (!(await editIdentity(account.id, previousEmail, () => ({ email: newEmail }))))
      latest.current = previousEmail;
  };
  return (
    <fieldset aria-label={email} className="flex min-w-0 flex-wrap items-center gap-2 py-2">
      <SaveOnBlurInput
        value={name}
        aria-label={t("settings.senderName")}
        placeholder={t("settings.senderName")}
        onSave={(typed) => void editIdentity(account.id, latest.current, () => ({ name: typed }))}
        className="w-40"
      />
      <SaveOnBlurInput
        value={email}
        type="email"
        aria-label={t("settings.identityEmail")}
        disabled={isPrimary}
        onSave={(typed) => void changeAddress(typed)}
        className="min-w-60 flex-1"
      />
      <div className="flex items-center gap-2">
        {isPrimary && <Chip>{t("settings.identityPrimary")}</Chip>}
        {isDefault ? (
          <Chip tone="bg-accent-soft text-accent">{t("settings.identityDefault")}</Chip>
        ) : (
          <Button variant="quiet" size="sm" onClick={() => void makeDefault(latest.current)}>
            {t("settings.setDefaultIdentity")}
          </Button>
        )}
        <Button
          variant="quiet"
          size="sm"
          onClick={() => useStore.getState().openSettings("signatures", `${account.id}:${latest.current}`)}
        >
          {t("settings.editSignature")}
        </Button>
        {!isPrimary && (
          <IconButton
            icon={Trash2}
            label={t("settings.removeIdentity")}
            onClick={() => void remove(latest.current)}
          />
        )}
      </div>
    </fieldset>
  );
}

function AliasForm({ account, onClose }: { account: Account; onClose: () => void }) {
  const t = useT();
  const [email, setEmail] = useState("");
  const [name, setName] = useState("");
  const [error, setError] = useState<string | null>(null);
  const add = async () => {
    const address = email.trim();
    const problem = aliasProblemKey(address, account.identities);
    if (problem) return setError(t(problem));
    const alias = {
      email: address,
      name: name.trim(),
      signatureHtml: "",
      signatureBody: "",
      isDefault: false,
    };
    const added = await editAccount(account.id, ({ identities }) =>
      aliasProblemKey(address, identities) ? {} : { identities: [...identities, alias] },
    );
    if (!added) return;
    useStore.getState().showToast(t("settings.aliasAdded"));
    onClose();
  };
  return (
    <Form noValidate onSubmit={add} onKeyDown={onEscape(onClose)} className="flex items-start gap-2">
      <TextField
        autoFocus
        type="email"
        placeholder={t("settings.aliasEmail")}
        value={email}
        error={error}
        onChange={(event) => {
          setEmail(event.target.value);
          setError(null);
        }}
      />
      <TextField
        placeholder={t("settings.aliasName")}
        value={name}
        onChange={(event) => setName(event.target.value)}
      />
      <Button type="submit" variant="primary" className="h-9">
        {t("common.add")}
      </Button>
      <Button onClick={onClose} className="h-9">
        {t("common.cancel")}
      </Button>
    </Form>
  );
}
