import { Trash2 } from "lucide-react";
import { type ReactNode, useState } from "react";
import type { Certificate } from "../../../common/records/keys";
import type { CertificateLists } from "../../../common/records/security";
import { numericDate } from "../../format/dates";
import { useT } from "../../i18n/useT";
import { useStore } from "../../store/store";
import { showFailure } from "../../toasts/showFailure";
import { askConfirm } from "../../ui/ask";
import { Button } from "../../ui/Button";
import { IconButton } from "../../ui/IconButton";
import { SettingBlock } from "../SettingRow";
import {
  IdentityKeyRow,
  type SendingIdentity,
  SendingIdentityList,
  SignAndEncryptDefaults,
} from "./identityKeys";
import { SecretForm } from "./SecretForm";

/** The user's own certificates, other people's, and which to trust. */
export function CertificatesSection({ lists }: { lists: CertificateLists }) {
  const t = useT();
  const importAuthorities = async () => {
    const imported = await mail.security.smimeImportCa();
    if (imported.length === 0) return;
    useStore.getState().showToast(t("security.smime.caImported", { n: imported.length }));
  };
  return (
    <SettingBlock anchor="smime">
      <SendingIdentityList>
        {(from) => (
          <OwnCertificate
            from={from}
            certificate={lists.identities.find(
              ({ fingerprint }) => fingerprint === from.identity.smime?.fingerprint,
            )}
          />
        )}
      </SendingIdentityList>
      <div className="grid gap-4 pt-4 lg:grid-cols-2">
        <CertificateColumn
          title={t("security.smime.contacts")}
          emptyText={t("security.smime.noContacts")}
          certificates={lists.contacts}
        />
        <CertificateColumn
          title={t("security.smime.cas")}
          emptyText={t("security.smime.noCas")}
          certificates={lists.cas}
          action={
            <Button size="sm" onClick={() => void importAuthorities().catch(showFailure)}>
              {t("security.smime.importCa")}
            </Button>
          }
        />
      </div>
    </SettingBlock>
  );
}

function OwnCertificate({ from, certificate }: { from: SendingIdentity; certificate?: Certificate }) {
  const t = useT();
  const remove = async () => {
    if (!(await askConfirm(t("security.confirmRemoveCert"), t("common.remove")))) return;
    await mail.security.smimeRemove(certificate!.fingerprint);
  };
  const detail =
    certificate &&
    `${t("security.smime.validUntil", { date: numericDate(certificate.notAfter) })} · ${certificate.fingerprint.slice(0, 16).toUpperCase()}`;
  return (
    <IdentityKeyRow identity={from.identity} detail={detail}>
      {certificate && <SignAndEncryptDefaults from={from} method="smime" />}
      {/* Also offered for a renewal: removing the old certificate first would delete the key to old mail. */}
      <CertificateImport identityEmail={from.identity.email} />
      {certificate && (
        <IconButton
          icon={Trash2}
          label={t("common.remove")}
          onClick={() => void remove().catch(showFailure)}
        />
      )}
    </IdentityKeyRow>
  );
}

function CertificateImport({ identityEmail }: { identityEmail: string }) {
  const t = useT();
  const [path, setPath] = useState<string | null>(null);
  if (path === null) {
    return (
      <Button size="sm" onClick={() => void mail.security.smimePickFile().then(setPath, showFailure)}>
        {t("security.smime.import")}
      </Button>
    );
  }
  return (
    <SecretForm
      label={t("security.smime.password")}
      submitLabel={t("security.smime.importBtn")}
      onSubmit={(password) => mail.security.smimeImport({ identityEmail, path, password })}
      onClose={() => setPath(null)}
    >
      <span data-tip={path} className="max-w-40 truncate text-sm">
        {path.split(/[\\/]/).at(-1)}
      </span>
    </SecretForm>
  );
}

interface CertificateColumnProps {
  title: string;
  emptyText: string;
  certificates: Certificate[];
  action?: ReactNode;
}

function CertificateColumn({ title, emptyText, certificates, action }: CertificateColumnProps) {
  const t = useT();
  return (
    <div className="min-w-0">
      <div className="flex h-8 items-center justify-between">
        <h4 className="text-sm font-medium">{title}</h4>
        {action}
      </div>
      {certificates.length === 0 && <p className="text-xs text-pretty text-muted">{emptyText}</p>}
      {certificates.map(({ fingerprint, email, subject, notAfter, source }) => (
        <div key={fingerprint} className="flex items-center gap-2 py-1">
          <div className="min-w-0 flex-1">
            <p className="truncate text-sm">{email ?? subject}</p>
            <p className="truncate text-xs text-muted">
              {subject} · {t("security.smime.validUntil", { date: numericDate(notAfter) })} · {source}
            </p>
          </div>
          <IconButton
            icon={Trash2}
            label={t("common.remove")}
            aria-description={email ?? subject}
            onClick={() => void mail.security.smimeRemove(fingerprint).catch(showFailure)}
          />
        </div>
      ))}
    </div>
  );
}
