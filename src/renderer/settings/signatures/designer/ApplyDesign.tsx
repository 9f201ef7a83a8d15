import { Copy } from "lucide-react";
import { useState } from "react";
import type { Account, Identity } from "../../../../common/records/accounts";
import { displayAddress } from "../../../format/addresses";
import { formatNumber } from "../../../format/numbers";
import { useT } from "../../../i18n/useT";
import { editAccount } from "../../../store/edits";
import { useStore } from "../../../store/store";
import { Button } from "../../../ui/Button";
import { Checkbox } from "../../../ui/Checkbox";
import { copiedDesignFields } from "./signatureForm";

const keyOf = (account: Account, { email }: Identity) => `${account.id}:${email}`;

interface ApplyDesignProps {
  accountId: string;
  identity: Identity;
  /** Saves pending edits, so that the other addresses get them too. */
  savePendingEdits: () => void;
}

/** Applies the design to other addresses; each keeps its own name and address. */
export function ApplyDesign({ accountId, identity, savePendingEdits }: ApplyDesignProps) {
  const t = useT();
  const accounts = useStore((state) => state.accounts);
  const [open, setOpen] = useState(false);
  const [chosen, setChosen] = useState<readonly string[]>([]);
  const shownKey = `${accountId}:${identity.email}`;
  const others = accounts
    .flatMap((account) => account.identities.map((other) => ({ account, other, key: keyOf(account, other) })))
    .filter(({ key }) => key !== shownKey);
  if (others.length === 0 || identity.signatureMode !== "designer") return null;

  const apply = async () => {
    savePendingEdits();
    let changedCount = 0;
    const isTarget = (account: Account, one: Identity) => chosen.includes(keyOf(account, one));
    for (const shown of accounts) {
      if (!shown.identities.some((one) => isTarget(shown, one))) continue;
      const isSaved = await editAccount(shown.id, (account) => ({
        identities: account.identities.map((one) => {
          const patch = isTarget(account, one)
            ? copiedDesignFields(savedSource(accountId, identity), one, t)
            : null;
          if (patch) changedCount++;
          return { ...one, ...patch };
        }),
      }));
      if (!isSaved) return;
    }
    setOpen(false);
    setChosen([]);
    useStore.getState().showToast(t("sigb.appliedTo", { n: formatNumber(changedCount) }));
  };

  return (
    <div className="flex flex-col items-start gap-3">
      <Button icon={Copy} aria-expanded={open} onClick={() => setOpen(!open)}>
        {t("sigb.applyTo")}
      </Button>
      {open && (
        <div className="w-full rounded-lg border p-4">
          <p className="pb-2 text-xs text-pretty text-muted">{t("sigb.applyToHint")}</p>
          {others.map(({ account, other, key }) => {
            const isChosen = chosen.includes(key);
            const name = displayAddress(other);
            const toggle = () => setChosen(isChosen ? chosen.filter((one) => one !== key) : [...chosen, key]);
            return (
              <div key={key} className="flex items-center gap-3 py-1.5 text-sm">
                <Checkbox checked={isChosen} label={name} onClick={toggle} />
                <span aria-hidden className="size-2.5 rounded-full" style={{ background: account.color }} />
                <span className="min-w-0 truncate">{name}</span>
                {other.signatureHtml && (
                  <span className="shrink-0 text-xs text-muted">{t("sigb.replacesExisting")}</span>
                )}
              </div>
            );
          })}
          <Button
            variant="primary"
            disabled={chosen.length === 0}
            onClick={() => void apply()}
            className="mt-3"
          >
            {t("sigb.applyGo", { n: formatNumber(chosen.length) })}
          </Button>
        </div>
      )}
    </div>
  );
}

/** The identity as the core has it now: an edit starts only after the earlier ones have finished. */
function savedSource(accountId: string, identity: Identity): Identity {
  const account = useStore.getState().accounts.find(({ id }) => id === accountId);
  return account?.identities.find(({ email }) => email === identity.email) ?? identity;
}
