import { useState } from "react";
import type { PgpLookupCandidate } from "../../../common/records/security";
import { displayAddress } from "../../format/addresses";
import { useT } from "../../i18n/useT";
import { useStore } from "../../store/store";
import { Button } from "../../ui/Button";
import { Form } from "../../ui/Form";
import { TextField } from "../../ui/TextField";
import { useBusy } from "../../ui/useBusy";

export function FindKeyForm() {
  const t = useT();
  const [email, setEmail] = useState("");
  const [busy, run] = useBusy();
  const [candidates, setCandidates] = useState<PgpLookupCandidate[] | null>(null);
  const lookUp = () => run(async () => setCandidates(await mail.security.pgpLookup(email.trim())));
  const importKey = async (candidate: PgpLookupCandidate) => {
    await run(async () => {
      await mail.security.pgpImportCandidate(candidate);
      useStore.getState().showToast(t("security.pgp.imported"));
    });
    setCandidates(null);
  };
  return (
    <div className="flex min-w-0 flex-col gap-2">
      <Form onSubmit={() => email.trim() && lookUp()} className="flex gap-2">
        <TextField
          aria-label={t("security.pgp.lookup")}
          placeholder={t("security.pgp.lookupPlaceholder")}
          value={email}
          onChange={(event) => setEmail(event.target.value)}
        />
        <Button type="submit" disabled={busy} className="h-9">
          {t("security.pgp.lookup")}
        </Button>
      </Form>
      <p className="text-xs text-pretty text-muted">{t("security.pgp.lookupHint")}</p>
      {candidates?.length === 0 && (
        <p role="alert" className="text-sm">
          {t("security.pgp.lookupNone")}
        </p>
      )}
      {candidates?.map((candidate) => (
        <div key={candidate.fingerprint} className="flex items-center gap-2">
          <div className="min-w-0 flex-1">
            <p className="truncate text-sm">{candidate.userIds.map(displayAddress).join(", ")}</p>
            <p className="selectable font-mono text-2xs break-all text-muted">
              {candidate.fingerprint.toUpperCase()} · {candidate.source.toUpperCase()}
            </p>
          </div>
          <Button
            size="sm"
            aria-description={candidate.userIds.map(displayAddress).join(", ")}
            disabled={busy}
            onClick={() => void importKey(candidate)}
          >
            {t("security.pgp.useKey")}
          </Button>
        </div>
      ))}
    </div>
  );
}
