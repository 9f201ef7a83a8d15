import { Activity, FolderOpen, Square, Trash2 } from "lucide-react";
import type { AiRuntimeView, EngineInfo } from "../../../common/records/localAi";
import { relativeTime } from "../../format/dates";
import { formatBytes, formatNumber } from "../../format/numbers";
import { type Translate, useT } from "../../i18n/useT";
import { Button } from "../../ui/Button";
import { classes } from "../../ui/classes";
import { showAiFailure } from "../shared/showAiFailure";
import { confirmAndDeleteModel } from "./local/confirmAndDeleteModel";
import type { ReloadableAiRuntime } from "./useAiRuntime";

const NOTHING = "—";

const DOTS: Record<EngineInfo["state"], string> = {
  running: "bg-success",
  loading: "bg-caution",
  error: "bg-danger",
  stopped: "bg-faint",
};

interface Fact {
  term: string;
  value: string;
  /** An address or a path. */
  isCode?: boolean;
}

/** The current activity of the chosen AI. */
export function RunningPanel({ runtime, reload }: ReloadableAiRuntime) {
  const t = useT();
  if (!runtime) return <p className="text-sm text-muted">{t("common.loading")}</p>;
  const { mode, provider, engine } = runtime;
  const isBuiltIn = mode === "local" && provider === "local";
  const facts = [
    { term: t("aip.run.option"), value: t(`aip.${mode}.title`) },
    ...(isBuiltIn ? engineFacts(runtime, t) : serviceFacts(runtime, t)),
    { term: t("aip.run.last"), value: lastRequestText(runtime, t) },
  ];
  const run = (request: Promise<unknown>) => void request.then(reload, showAiFailure);
  return (
    <section className="rounded-xl border px-4 py-3 text-sm">
      <h2 className="flex items-center gap-2 font-semibold">
        <Activity aria-hidden className="size-4 text-muted" />
        {t("aip.run.title")}
        <span aria-hidden className={classes("size-2 rounded-full", DOTS[engine.state])} />
      </h2>
      <dl className="mt-2 grid gap-x-6 gap-y-2 @lg:grid-cols-2">
        {facts.map(({ term, value, isCode }) => (
          <div key={term}>
            <dt className="text-xs text-muted">{term}</dt>
            <dd className={classes("selectable wrap-anywhere", isCode && "font-mono text-xs")}>{value}</dd>
          </div>
        ))}
      </dl>
      {mode === "local" && (
        <div className="mt-3 flex flex-wrap gap-2">
          {isBuiltIn && (
            <>
              <Button
                size="sm"
                icon={Square}
                disabled={engine.state === "stopped"}
                onClick={() => run(mail.ai.engineStop())}
              >
                {t("aip.run.stop")}
              </Button>
              <Button
                size="sm"
                icon={Trash2}
                disabled={engine.modelPath === null}
                onClick={() => run(confirmAndDeleteModel(engine.modelId, engine.modelName))}
              >
                {t("aip.run.deleteModel")}
              </Button>
            </>
          )}
          <Button size="sm" icon={FolderOpen} onClick={() => mail.ai.openModelFolder().catch(showAiFailure)}>
            {t("aip.run.openFolder")}
          </Button>
        </div>
      )}
    </section>
  );
}

const sized = (name: string, size: number) => (size > 0 ? `${name} · ${formatBytes(size)}` : name);

function engineFacts({ engine, modelsDir }: AiRuntimeView, t: Translate): Fact[] {
  const { state, error, modelName, modelSizeBytes, memoryBytes, loaded, maxChatModels, backend } = engine;
  const loadedModels = loaded.map(({ name, bytes }) => sized(name, bytes)).join(" + ");
  return [
    { term: t("aip.run.engine"), value: t(`aip.run.state.${state}`, { error: error ?? "" }) },
    { term: t("aip.run.model"), value: modelName ? sized(modelName, modelSizeBytes) : NOTHING },
    { term: t("aip.run.memory"), value: memoryBytes ? formatBytes(memoryBytes) : NOTHING },
    { term: t("aip.run.loaded"), value: loadedModels || t("aip.run.loadedNone") },
    {
      term: t("aip.run.together"),
      value: t(maxChatModels > 1 ? "aip.run.togetherTwo" : "aip.run.togetherOne"),
    },
    { term: t("aip.run.backend"), value: backend ? t(`aip.run.backend.${backend}`) : NOTHING },
    { term: t("aip.run.location"), value: engine.modelPath ?? modelsDir, isCode: true },
  ];
}

function serviceFacts({ cloud, provider, model, endpoint }: AiRuntimeView, t: Translate): Fact[] {
  const cloudModel = cloud?.model && [cloud.model, cloud.cheapModel].filter(Boolean).join(" / ");
  const cloudProvider = cloud?.provider && `${t("aip.nuvelo.title")} · ${cloud.provider}`;
  return [
    ...(cloud ? [{ term: t("aip.run.cloudStatus"), value: t(`aip.run.cloud.${cloudState(cloud)}`) }] : []),
    { term: t("aip.run.provider"), value: cloudProvider || provider || NOTHING },
    { term: t("aip.run.model"), value: cloudModel || model || NOTHING },
    ...(cloud?.dailyCap
      ? [
          {
            term: t("aip.run.dailyCap"),
            value: t("aip.run.dailyCapValue", { n: formatNumber(cloud.dailyCap) }),
          },
        ]
      : []),
    { term: t("aip.run.endpoint"), value: endpoint || NOTHING, isCode: true },
  ];
}

function cloudState({ reachable, configured, limited }: NonNullable<AiRuntimeView["cloud"]>) {
  if (!reachable) return "unreachable";
  if (!configured) return "notConfigured";
  return limited.length > 0 ? "limited" : "ready";
}

function lastRequestText({ lastRequest: last }: AiRuntimeView, t: Translate): string {
  if (!last) return t("aip.run.none");
  return t("aip.run.lastValue", {
    when: relativeTime(last.at),
    ms: formatNumber(last.latencyMs),
    status: t(last.ok ? "aip.run.ok" : "aip.run.failed"),
  });
}
