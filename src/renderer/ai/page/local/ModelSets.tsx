import { Check, Download } from "lucide-react";
import { useState } from "react";
import type { AiRuntimeView } from "../../../../common/records/localAi";
import { formatBytes } from "../../../format/numbers";
import { useT } from "../../../i18n/useT";
import { Button } from "../../../ui/Button";
import { classes } from "../../../ui/classes";
import { Spinner } from "../../../ui/Spinner";
import { showAiFailure } from "../../shared/showAiFailure";
import { progressText } from "./ModelRow";

type ModelSetId = "fast" | "full";

/** Sets of models that work well together and are downloaded in one go. */
export function ModelSets({ runtime }: { runtime: AiRuntimeView }) {
  const t = useT();
  const suggested: ModelSetId = runtime.hardware.verdict === "good" ? "full" : "fast";
  return (
    <section>
      <h2 className="pb-2 text-sm font-semibold">{t("aip.setup.title")}</h2>
      <div className="grid gap-3 @2xl:grid-cols-2">
        {(["fast", "full"] as const).map((id) => (
          <ModelSet key={id} id={id} runtime={runtime} isSuggested={id === suggested} />
        ))}
      </div>
    </section>
  );
}

interface ModelSetProps {
  id: ModelSetId;
  runtime: AiRuntimeView;
  isSuggested: boolean;
}

function ModelSet({ id, runtime: { models, downloads }, isSuggested }: ModelSetProps) {
  const t = useT();
  const [wasStartedHere, setStartedHere] = useState(false);
  const modelsInSet = models.filter(
    ({ kind, small, recommended }) => kind === "embed" || small || (recommended && id === "full"),
  );
  const size = formatBytes(modelsInSet.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0));
  const isDone = modelsInSet.length > 0 && modelsInSet.every(({ installed }) => installed);
  const failedDownload = modelsInSet
    .map((model) => downloads[model.id])
    .find((download) => download?.status === "error");
  const isBusy = modelsInSet.some((model) => /downloading|verifying/.test(downloads[model.id]?.status ?? ""));
  return (
    <article
      className={classes(
        "flex flex-col gap-2 rounded-xl border p-4 text-sm",
        isSuggested ? "border-accent" : "border-line-strong",
      )}
    >
      <h3 className="flex items-center gap-2 font-semibold">
        {t(`aip.setup.${id}`)}
        {isSuggested && <span className="text-xs font-medium text-accent">{t("aip.suggested")}</span>}
        <span className="ml-auto text-xs font-normal text-muted tabular-nums">{size}</span>
      </h3>
      <p className="flex-1 text-xs text-pretty text-muted">{t(`aip.setup.${id}Hint`)}</p>
      <Button
        variant={isSuggested && !isDone ? "primary" : "plain"}
        disabled={isDone || isBusy}
        onClick={() => {
          setStartedHere(true);
          mail.ai.modelSetup(id).catch(showAiFailure);
        }}
        className="self-start"
      >
        {isBusy ? (
          <Spinner className="text-current!" />
        ) : isDone ? (
          <Check aria-hidden />
        ) : (
          <Download aria-hidden className="size-4" />
        )}
        {isBusy
          ? t("aip.setup.downloading")
          : isDone
            ? t("aip.setup.ready")
            : t("aip.setup.download", { size })}
      </Button>
      {/* The model's own row shows the error too, but it is out of view. */}
      {wasStartedHere && failedDownload && (
        <p className="text-xs wrap-anywhere text-danger">{progressText(failedDownload, t)}</p>
      )}
    </article>
  );
}
