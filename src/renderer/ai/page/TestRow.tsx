import { Check, Sparkles, X } from "lucide-react";
import { useState } from "react";
import type { AiTestResult } from "../../../common/records/ai";
import { useT } from "../../i18n/useT";
import { Button } from "../../ui/Button";
import { Spinner } from "../../ui/Spinner";
import { useBusy } from "../../ui/useBusy";
import { AiErrorNotice } from "../shared/AiErrorNotice";
import { aiErrorInfo } from "../shared/failures";
import { showAiFailure } from "../shared/showAiFailure";

/** Tests whether the chosen AI responds. */
export function TestRow() {
  const t = useT();
  const [testing, run] = useBusy(showAiFailure);
  const [result, setResult] = useState<AiTestResult | null>(null);
  const test = () => {
    setResult(null);
    void run(async () => setResult(await mail.ai.test()));
  };
  return (
    <div className="flex min-h-8 flex-wrap items-center gap-x-3 gap-y-1 pt-3 text-sm">
      <Button disabled={testing} onClick={test}>
        {testing ? <Spinner /> : <Sparkles aria-hidden className="size-4" />}
        {t("aip.test")}
      </Button>
      <span className="inline-flex min-w-0 flex-1 items-center gap-1.5">
        <span role="status" className="contents">
          {result?.ok && (
            <>
              <Check aria-hidden className="size-4 shrink-0 text-success" />
              {t("ai.testOk", { model: result.model ?? "", ms: result.latencyMs })}
            </>
          )}
        </span>
        {result && !result.ok && (
          <>
            <X aria-hidden className="size-4 shrink-0 text-danger" />
            <AiErrorNotice error={{ ...aiErrorInfo(result.error ?? "", t), isFixableOnAiPage: false }} />
          </>
        )}
      </span>
    </div>
  );
}
