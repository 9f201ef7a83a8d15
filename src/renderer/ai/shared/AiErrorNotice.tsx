import { Sparkles } from "lucide-react";
import { useT } from "../../i18n/useT";
import { useStore } from "../../store/store";
import { Button } from "../../ui/Button";
import type { AiFailureInfo } from "./failures";

/** Shows why an AI request failed, in place of its answer. */
export function AiErrorNotice({ error }: { error: AiFailureInfo }) {
  const t = useT();
  return (
    <span role="alert" className="inline-flex flex-wrap items-center gap-x-2 gap-y-1 text-sm text-danger">
      <span className="min-w-0 wrap-anywhere">{error.message}</span>
      {error.isFixableOnAiPage && (
        <Button size="sm" icon={Sparkles} onClick={() => useStore.getState().setRoute("ai")}>
          {t("ai.setup")}
        </Button>
      )}
    </span>
  );
}
