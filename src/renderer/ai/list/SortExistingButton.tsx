import { Sparkles } from "lucide-react";
import { useState } from "react";
import type { SortStatus } from "../../../common/records/ai";
import { formatNumber } from "../../format/numbers";
import { useT } from "../../i18n/useT";
import { showFailure } from "../../toasts/showFailure";
import { Button } from "../../ui/Button";
import { AiErrorNotice } from "../shared/AiErrorNotice";
import { AiSpinner } from "../shared/AiMarks";
import { type AiFailureInfo, aiErrorInfo } from "../shared/failures";

interface SortExistingProps {
  status: SortStatus | null;
  label?: string;
}

/** Starts labelling the mail already in the inbox by priority, shows the progress, and can stop it. */
export function SortExistingButton({ status, label }: SortExistingProps) {
  const t = useT();
  const [error, setError] = useState<AiFailureInfo | null>(null);
  if (status?.running) {
    const { done, total } = status;
    return (
      <span className="inline-flex flex-wrap items-center gap-2">
        <AiSpinner label={t("ai.sort.progress", { done: formatNumber(done), total: formatNumber(total) })} />
        <Button size="sm" onClick={() => mail.ai.sortStop().catch(showFailure)}>
          {t("ai.indexStop")}
        </Button>
      </span>
    );
  }
  const start = () => {
    setError(null);
    mail.ai.sortStart().catch((failure) => setError(aiErrorInfo(failure, t)));
  };
  const shownError = error ?? (status?.error ? aiErrorInfo(status.error, t) : null);
  return (
    <span className="inline-flex flex-wrap items-center gap-2">
      <Button size="sm" icon={Sparkles} disabled={!status?.enabled || status.pending === 0} onClick={start}>
        {label ?? t("ai.sort.existing")}
      </Button>
      {shownError && <AiErrorNotice error={shownError} />}
    </span>
  );
}
