import { KeyRound } from "lucide-react";
import { type FormEvent, useState } from "react";
import type { PgpKey } from "../../../common/records/keys";
import { useT } from "../../i18n/useT";
import { tellFailure } from "../../toasts/tellFailure";
import { Button } from "../../ui/Button";
import { onEscape } from "../../ui/onEscape";
import { TextField } from "../../ui/TextField";
import { SettingBlock } from "../SettingRow";
import { FindKeyForm } from "./FindKeyForm";
import { DefaultSwitches, IdentityKeyRow, SendingIdentities, type SendingIdentity } from "./identityKeys";
import { KeyImport } from "./KeyImport";
import { KeyRow } from "./KeyRow";

export function KeysSection({ keys }: { keys: PgpKey[] }) {
  const t = useT();
  return (
    <SettingBlock anchor="pgp" title={t("security.pgp.title")} hint={t("security.pgp.hint")}>
      <SendingIdentities>
        {(from) => (
          <OwnKey
            from={from}
            ownKey={keys.find(({ fingerprint }) => fingerprint === from.identity.pgp?.fingerprint)}
          />
        )}
      </SendingIdentities>
      <h4 className="pt-4 pb-1 text-sm font-medium">{t("security.pgp.keyring")}</h4>
      {keys.length === 0 && <p className="text-xs text-muted">{t("security.pgp.noKeys")}</p>}
      {keys.map((key) => (
        <KeyRow key={key.fingerprint} ringKey={key} />
      ))}
      <div className="grid gap-4 pt-3 lg:grid-cols-2">
        <KeyImport />
        <FindKeyForm />
      </div>
    </SettingBlock>
  );
}

function OwnKey({ from, ownKey }: { from: SendingIdentity; ownKey?: PgpKey }) {
  const detail = ownKey && `${ownKey.algorithm} · ${ownKey.fingerprint.slice(-16).toUpperCase()}`;
  return (
    <IdentityKeyRow identity={from.identity} detail={detail}>
      {ownKey ? <DefaultSwitches from={from} method="pgp" /> : <KeyMaker from={from} />}
    </IdentityKeyRow>
  );
}

function KeyMaker({ from: { identity } }: { from: SendingIdentity }) {
  const t = useT();
  const [open, setOpen] = useState(false);
  const [passphrase, setPassphrase] = useState("");
  const [busy, setBusy] = useState(false);
  if (!open) {
    return (
      <Button size="sm" icon={KeyRound} onClick={() => setOpen(true)}>
        {t("security.pgp.generate")}
      </Button>
    );
  }
  const generate = async (event: FormEvent) => {
    event.preventDefault();
    setBusy(true);
    const { email: identityEmail, name } = identity;
    try {
      await mail.security.pgpGenerate({ identityEmail, name, passphrase: passphrase || null });
      setPassphrase("");
      setOpen(false);
    } catch (error) {
      tellFailure(error);
    } finally {
      setBusy(false);
    }
  };
  return (
    <form
      onSubmit={(event) => void generate(event)}
      onKeyDown={onEscape(() => setOpen(false))}
      className="flex items-center gap-2"
    >
      <TextField
        autoFocus
        type="password"
        aria-label={t("security.pgp.passphraseOptional")}
        placeholder={t("security.pgp.passphraseOptional")}
        value={passphrase}
        onChange={(event) => setPassphrase(event.target.value)}
      />
      <Button type="submit" look="primary" disabled={busy}>
        {t(busy ? "security.pgp.generating" : "security.pgp.generateBtn")}
      </Button>
      <Button onClick={() => setOpen(false)}>{t("common.cancel")}</Button>
    </form>
  );
}
