import { Download, KeyRound, Trash2 } from "lucide-react";
import type { PgpKey, PgpTrust } from "../../../common/records/keys";
import { numericDate } from "../../format/dates";
import { useT } from "../../i18n/useT";
import { useStore } from "../../store/store";
import { showFailure } from "../../toasts/showFailure";
import { askConfirm } from "../../ui/ask";
import { Chip } from "../../ui/Chip";
import { IconButton } from "../../ui/IconButton";
import { Select } from "../../ui/Select";
import { confirmKeyOwners } from "./confirmKeyOwners";

const TRUSTS: PgpTrust[] = ["own", "trusted", "autocrypt", "lookup", "unverified"];

export function KeyRow({ pgpKey }: { pgpKey: PgpKey }) {
  const t = useT();
  const { fingerprint, name, emails, hasPrivate, trust, algorithm, expires } = pgpKey;
  const exportKey = async (includePrivate: boolean) => {
    if (
      includePrivate &&
      !(await askConfirm(t("security.pgp.confirmExportSecret"), t("security.pgp.exportSecret")))
    ) {
      return;
    }
    const path = await mail.security.pgpExport({ fingerprint, includePrivate });
    if (path) useStore.getState().showToast(t("security.pgp.exported", { path }));
  };
  const remove = async () => {
    if (await askConfirm(t("security.pgp.confirmRemove"), t("common.remove")))
      await mail.security.pgpRemove(fingerprint);
  };
  const changeTrust = async (chosen: PgpTrust) => {
    const unconfirmedKey = await mail.security.pgpSetTrust(fingerprint, chosen);
    if (unconfirmedKey) await confirmKeyOwners([unconfirmedKey]);
  };
  const addresses = emails.map((email) => (name ? `<${email}>` : email)).join(", ");
  return (
    <fieldset aria-label={`${name} ${addresses}`.trim()} className="flex min-w-0 items-center gap-2 py-1.5">
      <div className="min-w-0 flex-1">
        <p className="flex items-center gap-2 text-sm">
          <span className="truncate">{`${name} ${addresses}`.trim()}</span>
          {hasPrivate && <Chip>{t("security.pgp.secret")}</Chip>}
        </p>
        <p className="selectable font-mono text-2xs text-muted">
          {fingerprint.toUpperCase().replace(/.{4}(?=.)/g, "$& ")}
        </p>
        <p className="text-2xs text-muted">
          {algorithm}
          {expires && ` · ${t("security.pgp.expires", { date: numericDate(expires) })}`}
        </p>
      </div>
      <Select
        label={t("security.pgp.trust")}
        value={trust}
        disabled={hasPrivate}
        options={TRUSTS.map((value) => ({ value, label: t(`security.pgp.trust.${value}`) }))}
        onChange={(value) => void changeTrust(value).catch(showFailure)}
      />
      <IconButton
        icon={Download}
        label={t("security.pgp.exportPublic")}
        onClick={() => void exportKey(false).catch(showFailure)}
      />
      {hasPrivate && (
        <IconButton
          icon={KeyRound}
          label={t("security.pgp.exportSecret")}
          onClick={() => void exportKey(true).catch(showFailure)}
        />
      )}
      <IconButton icon={Trash2} label={t("common.remove")} onClick={() => void remove().catch(showFailure)} />
    </fieldset>
  );
}
