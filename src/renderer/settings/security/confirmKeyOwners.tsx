import { useState } from "react";
import type { ImportedPgpKey } from "../../../common/records/security";
import { useT } from "../../i18n/useT";
import { askInDialog } from "../../ui/ask";
import { Button } from "../../ui/Button";
import { Checkbox } from "../../ui/Checkbox";
import { Dialog } from "../../ui/Dialog";

interface Claim {
  fingerprint: string;
  email: string;
}

/**
 * Anyone can put any address into a key. Asks the user which addresses in the imported keys really belong to
 * the keys' owners; the keys are then used for those addresses.
 */
export async function confirmKeyOwners(keys: ImportedPgpKey[]): Promise<void> {
  const undecidedKeys = keys.filter(({ undecided }) => undecided.length > 0);
  if (undecidedKeys.length === 0) return;
  const confirmed = await askInDialog<Claim[]>((answer) => (
    <KeyOwnersDialog keys={undecidedKeys} onDone={answer} />
  ));
  for (const { fingerprint } of undecidedKeys) {
    const emails = confirmed.filter((claim) => claim.fingerprint === fingerprint).map(({ email }) => email);
    if (emails.length > 0) await mail.security.pgpConfirm(fingerprint, emails);
  }
}

function KeyOwnersDialog({ keys, onDone }: { keys: ImportedPgpKey[]; onDone: (confirmed: Claim[]) => void }) {
  const t = useT();
  const [chosen, setChosen] = useState<ReadonlySet<Claim>>(new Set());
  const [claims] = useState(() =>
    keys.map((key) => ({
      key,
      claims: key.undecided.map((email) => ({ fingerprint: key.fingerprint, email })),
    })),
  );
  const toggle = (claim: Claim) => {
    const next = new Set(chosen);
    if (!next.delete(claim)) next.add(claim);
    setChosen(next);
  };
  return (
    <Dialog
      title={t("security.pgp.whose")}
      layer="dialog"
      onClose={() => onDone([])}
      footer={
        <>
          <Button onClick={() => onDone([])}>{t("common.cancel")}</Button>
          <Button variant="primary" disabled={chosen.size === 0} onClick={() => onDone([...chosen])}>
            {t("security.pgp.useKey")}
          </Button>
        </>
      }
    >
      <p className="text-sm text-pretty text-muted">{t("security.pgp.whoseHint")}</p>
      {claims.map(({ key, claims }) => (
        <div key={key.fingerprint} className="pt-3">
          <p className="truncate text-sm font-medium">{key.name}</p>
          <p className="selectable font-mono text-2xs break-all text-muted">
            {key.fingerprint.toUpperCase()}
          </p>
          {claims.map((claim) => (
            // biome-ignore lint/a11y/noLabelWithoutControl: the box is a button with a name of its own
            <label key={claim.email} className="flex items-center gap-2 pt-2 text-sm">
              <Checkbox label={claim.email} checked={chosen.has(claim)} onClick={() => toggle(claim)} />
              <span className="min-w-0 truncate">{claim.email}</span>
            </label>
          ))}
        </div>
      ))}
    </Dialog>
  );
}
