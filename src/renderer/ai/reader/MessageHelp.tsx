import { Languages, ListChecks } from "lucide-react";
import { useState } from "react";
import type { ActionItems, AiTranslation } from "../../../common/records/ai";
import type { MessageSummary } from "../../../common/records/messages";
import { useT } from "../../i18n/useT";
import { Button } from "../../ui/Button";
import { restoreLostFocus } from "../../ui/restoreLostFocus";
import { Spinner } from "../../ui/Spinner";
import { AiErrorNotice } from "../shared/AiErrorNotice";
import { type AiFailureInfo, aiErrorInfo } from "../shared/failures";
import { languageLabel } from "../shared/languages";
import { useAiOn } from "../shared/useAiOn";
import { useTargetLanguage } from "../shared/useTargetLanguage";
import { ActionItemsPanel } from "./ActionItemsPanel";

export interface MessageHelpProps {
  message: MessageSummary;
  /** Shown in place of the message's own text. */
  translation: AiTranslation | null;
  /** Called with a new translation, or with null to show the original again. */
  onTranslation: (translation: AiTranslation | null) => void;
}

/** The AI actions for one message: translating it and finding its action items. */
export function MessageHelp({ message, translation, onTranslation }: MessageHelpProps) {
  const t = useT();
  const canTranslate = useAiOn("translate");
  const canExtract = useAiOn("actions");
  const target = useTargetLanguage();
  const [runningJob, setRunningJob] = useState<"translate" | "actions" | null>(null);
  const [actions, setActions] = useState<ActionItems | "loading" | null>(null);
  const [error, setError] = useState<AiFailureInfo | null>(null);
  if (!canTranslate && !canExtract) return null;

  const run = async (job: "translate" | "actions", work: () => Promise<void>) => {
    setRunningJob(job);
    setError(null);
    try {
      await work();
    } catch (failure) {
      setError(aiErrorInfo(failure, t));
    }
    setRunningJob(null);
  };
  const { id: messageId, accountId } = message;
  const translate = () => {
    if (translation !== null) return onTranslation(null);
    void run("translate", async () => {
      onTranslation(await mail.ai.translate({ accountId, messageId, target }));
    });
  };
  const extract = () =>
    void run("actions", async () => {
      setActions("loading");
      try {
        const found = await mail.ai.extractActions(messageId);
        setActions((before) => before && found);
      } catch (failure) {
        setActions(null);
        throw failure;
      }
    });
  return (
    <div ref={restoreLostFocus} className="px-3 pt-1.5 pb-1">
      <div className="flex flex-wrap items-center gap-x-1 gap-y-1.5">
        {canTranslate && (
          <Button variant="quiet" size="sm" disabled={runningJob === "translate"} onClick={translate}>
            {runningJob === "translate" ? <Spinner /> : <Languages aria-hidden className="size-4" />}
            {translation === null
              ? t("ai.translateTo", { lang: languageLabel(target) })
              : t("ai.showOriginal")}
          </Button>
        )}
        {canExtract && (
          <Button variant="quiet" size="sm" disabled={runningJob === "actions"} onClick={extract}>
            {runningJob === "actions" ? <Spinner /> : <ListChecks aria-hidden className="size-4" />}
            {t("ai.extractActions")}
          </Button>
        )}
        {error && <AiErrorNotice error={error} />}
      </div>
      {actions && (
        <ActionItemsPanel
          messageId={messageId}
          items={actions === "loading" ? null : actions}
          onClose={() => setActions(null)}
        />
      )}
    </div>
  );
}
