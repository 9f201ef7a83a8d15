import { Key } from "lucide-react";
import { useEffect, useState } from "react";
import type { PgpLookupCandidate } from "../../../common/records/security";
import { displayAddress } from "../../format/addresses";
import { useT } from "../../i18n/useT";
import { Button } from "../../ui/Button";

interface RecipientKeysProps {
  email: string;
  onUse: (candidate: PgpLookupCandidate) => void;
  onClose: () => void;
}

/** Keys found on the network; the user compares the fingerprint before one is used. */
export function RecipientKeyLookup({ email, onUse, onClose }: RecipientKeysProps) {
  const t = useT();
  const [candidates, setCandidates] = useState<PgpLookupCandidate[] | null>(null);
  useEffect(() => {
    mail.security.pgpLookup(email).then(setCandidates, () => setCandidates([]));
  }, [email]);

  return (
    <div className="flex w-96 flex-col gap-2 p-3 text-sm">
      <h3 className="flex items-center gap-2 font-semibold">
        <Key aria-hidden className="size-4" />
        {t("compose.findKeyFor", { email })}
      </h3>
      {candidates === null && <p className="text-muted">{t("compose.searchingKeys")}</p>}
      {candidates?.length === 0 && <p className="text-muted">{t("security.pgp.lookupNone")}</p>}
      {candidates?.map((candidate) => (
        <div key={candidate.fingerprint} className="flex flex-col items-start gap-1 rounded-md border p-2">
          <p className="max-w-full truncate">{candidate.userIds.map(displayAddress).join(", ")}</p>
          <p className="selectable font-mono text-xs break-all">
            {candidate.fingerprint.toUpperCase()} · {candidate.source.toUpperCase()} · {candidate.algorithm}
          </p>
          <p className="text-xs text-muted">{t("compose.confirmFingerprint")}</p>
          <Button size="sm" variant="primary" onClick={() => onUse(candidate)}>
            {t("security.pgp.useKey")}
          </Button>
        </div>
      ))}
      <Button size="sm" onClick={onClose} className="self-end">
        {t("common.cancel")}
      </Button>
    </div>
  );
}
