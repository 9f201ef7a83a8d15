import { Download, KeyRound, Trash2 } from "lucide-react";
import { type FormEvent, useState } from "react";
import type { PgpKey, PgpTrust } from "../../../common/records/keys";
import type { PgpLookupCandidate } from "../../../common/records/security";
import { useT } from "../../i18n/useT";
import { useStore } from "../../store/store";
import { askConfirm } from "../../ui/ask";
import { Button } from "../../ui/Button";
import { Chip } from "../../ui/Chip";
import { IconButton } from "../../ui/IconButton";
import { Select } from "../../ui/Select";
import { TextArea, TextField } from "../../ui/TextField";
import { tellFailure } from "../useOrderedList";
import { DefaultSwitches, type SendingIdentity, useIdentities } from "./identityKeys";

const TRUSTS: PgpTrust[] = ["own", "trusted", "autocrypt", "lookup", "unverified"];

const say = (text: string) => useStore.getState().showToast(text);

export function KeysSection({ keys }: { keys: PgpKey[] }) {
  const t = useT();
  const identities = useIdentities();
  return (
    <section data-setting="pgp" className="pb-6">
      <h3 className="text-sm font-semibold">{t("security.pgp.title")}</h3>
      <p className="pb-3 text-xs text-pretty text-muted">{t("security.pgp.hint")}</p>
      <div className="divide-y rounded-lg border px-4">
        {identities.map((from) => (
          <OwnKey
            key={`${from.account.id}:${from.identity.email}`}
            from={from}
            ownKey={keys.find(({ fingerprint }) => fingerprint === from.identity.pgp?.fingerprint)}
          />
        ))}
      </div>
      <h4 className="pt-4 pb-1 text-sm font-medium">{t("security.pgp.keyring")}</h4>
      {keys.length === 0 && <p className="text-xs text-muted">{t("security.pgp.noKeys")}</p>}
      {keys.map((key) => (
        <KeyRow key={key.fingerprint} ringKey={key} />
      ))}
      <div className="grid gap-4 pt-3 lg:grid-cols-2">
        <KeyImport />
        <KeyLookup />
      </div>
    </section>
  );
}

function OwnKey({ from, ownKey }: { from: SendingIdentity; ownKey?: PgpKey }) {
  return (
    <div className="flex flex-wrap items-center gap-x-4 gap-y-2 py-2.5">
      <div className="min-w-48 flex-1">
        <p className="truncate text-sm font-medium">{from.identity.email}</p>
        {ownKey && (
          <p className="truncate text-xs text-muted">
            {ownKey.algorithm} · {ownKey.fingerprint.slice(-16).toUpperCase()}
          </p>
        )}
      </div>
      {ownKey ? <DefaultSwitches from={from} method="pgp" /> : <KeyMaker from={from} />}
    </div>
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
    <form onSubmit={(event) => void generate(event)} className="flex items-center gap-2">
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

function KeyRow({ ringKey }: { ringKey: PgpKey }) {
  const t = useT();
  const { fingerprint, name, emails, hasPrivate, trust, algorithm, expires } = ringKey;
  const save = async (includePrivate: boolean) => {
    if (
      includePrivate &&
      !(await askConfirm(t("security.pgp.confirmExportSecret"), t("security.pgp.exportSecret")))
    ) {
      return;
    }
    const path = await mail.security.pgpExport({ fingerprint, includePrivate });
    if (path) say(t("security.pgp.exported", { path }));
  };
  const remove = async () => {
    if (await askConfirm(t("security.pgp.confirmRemove"), t("common.remove")))
      await mail.security.pgpRemove(fingerprint);
  };
  const addresses = emails.map((email) => (name ? `<${email}>` : email)).join(", ");
  return (
    <div className="flex items-center gap-2 py-1.5">
      <div className="min-w-0 flex-1">
        <p className="flex items-center gap-2 text-sm">
          <span className="truncate">{`${name} ${addresses}`.trim()}</span>
          {hasPrivate && <Chip>{t("security.pgp.secret")}</Chip>}
        </p>
        <p className="selectable truncate font-mono text-2xs text-muted">
          {fingerprint.toUpperCase().replace(/.{4}(?=.)/g, "$& ")} · {algorithm}
          {expires && ` · ${t("security.pgp.expires", { date: new Date(expires).toLocaleDateString() })}`}
        </p>
      </div>
      <Select
        label={t("security.pgp.keyring")}
        value={trust}
        disabled={hasPrivate}
        options={TRUSTS.map((value) => ({ value, label: t(`security.pgp.trust.${value}`) }))}
        onChange={(value) => void mail.security.pgpSetTrust(fingerprint, value).catch(tellFailure)}
      />
      <IconButton
        icon={Download}
        label={t("security.pgp.exportPublic")}
        onClick={() => void save(false).catch(tellFailure)}
      />
      {hasPrivate && (
        <IconButton
          icon={KeyRound}
          label={t("security.pgp.exportSecret")}
          onClick={() => void save(true).catch(tellFailure)}
        />
      )}
      <IconButton icon={Trash2} label={t("common.remove")} onClick={() => void remove().catch(tellFailure)} />
    </div>
  );
}

function KeyImport() {
  const t = useT();
  const [armored, setArmored] = useState("");
  const [passphrase, setPassphrase] = useState("");
  const text = armored.trim();
  const load = async (event: FormEvent) => {
    event.preventDefault();
    const keys = await mail.security.pgpImport({
      ...(text && { armored: text }),
      passphrase: passphrase || null,
    });
    if (keys.length === 0) return;
    setArmored("");
    setPassphrase("");
    say(t("security.pgp.imported"));
  };
  return (
    <form onSubmit={(event) => void load(event).catch(tellFailure)} className="flex flex-col gap-2">
      <TextArea
        aria-label={t("security.pgp.pasteKey")}
        placeholder={t("security.pgp.pasteKey")}
        className="font-mono text-xs"
        value={armored}
        onChange={(event) => setArmored(event.target.value)}
      />
      <div className="flex gap-2">
        <div className="min-w-0 flex-1">
          <TextField
            type="password"
            aria-label={t("security.pgp.passphraseIfSecret")}
            placeholder={t("security.pgp.passphraseIfSecret")}
            value={passphrase}
            onChange={(event) => setPassphrase(event.target.value)}
          />
        </div>
        <Button type="submit" className="h-9">
          {t(text ? "security.pgp.import" : "security.pgp.importFile")}
        </Button>
      </div>
    </form>
  );
}

function KeyLookup() {
  const t = useT();
  const [email, setEmail] = useState("");
  const [busy, setBusy] = useState(false);
  const [found, setFound] = useState<PgpLookupCandidate[] | null>(null);
  /** One thing at a time; a failure is told. */
  const run = async (work: () => Promise<void>) => {
    setBusy(true);
    await work().catch(tellFailure);
    setBusy(false);
  };
  const lookUp = () => run(async () => setFound(await mail.security.pgpLookup(email.trim())));
  const use = async (candidate: PgpLookupCandidate) => {
    await run(async () => {
      await mail.security.pgpImportCandidate(candidate);
      say(t("security.pgp.imported"));
    });
    setFound(null);
  };
  return (
    <div className="flex min-w-0 flex-col gap-2">
      <form
        onSubmit={(event) => {
          event.preventDefault();
          if (email.trim()) void lookUp();
        }}
        className="flex gap-2"
      >
        <div className="min-w-0 flex-1">
          <TextField
            aria-label={t("security.pgp.lookup")}
            placeholder={t("security.pgp.lookupPlaceholder")}
            value={email}
            onChange={(event) => setEmail(event.target.value)}
          />
        </div>
        <Button type="submit" disabled={busy} className="h-9">
          {t("security.pgp.lookup")}
        </Button>
      </form>
      <p className="text-xs text-pretty text-muted">{t("security.pgp.lookupHint")}</p>
      {found?.length === 0 && <p className="text-sm">{t("security.pgp.lookupNone")}</p>}
      {found?.map((candidate) => (
        <div key={candidate.fingerprint} className="flex items-center gap-2">
          <div className="min-w-0 flex-1">
            <p className="truncate text-sm">
              {candidate.userIds
                .map((user) => (user.name ? `${user.name} <${user.email}>` : user.email))
                .join(", ")}
            </p>
            <p className="selectable font-mono text-2xs break-all text-muted">
              {candidate.fingerprint.toUpperCase()} · {candidate.source.toUpperCase()}
            </p>
          </div>
          <Button size="sm" disabled={busy} onClick={() => void use(candidate)}>
            {t("security.pgp.useKey")}
          </Button>
        </div>
      ))}
    </div>
  );
}
