import type { AiRuntimeView, LocalModelView, OllamaStatus } from "../../../../common/records/localAi";
import type { AiLocalSettings } from "../../../../common/records/settings";
import { formatBytes } from "../../../format/numbers";
import { useT } from "../../../i18n/useT";
import { SettingGroup, SettingSelect } from "../../../settings/SettingRow";
import { SettingTextField } from "../../../settings/SettingTextField";
import { useSettings } from "../../../settings/useSettings";
import { Button } from "../../../ui/Button";
import { editLocalAiSettings } from "../../shared/editAiSettings";
import { RadioCards } from "../../shared/RadioCards";
import { showAiFailure } from "../../shared/showAiFailure";
import { TestRow } from "../TestRow";
import type { ReloadableAiRuntime } from "../useAiRuntime";
import { Hardware } from "./Hardware";
import { ModelRow } from "./ModelRow";
import { ModelSets } from "./ModelSets";

const IDLE_MINUTES = [5, 10, 30, 60, 0];
const SPEEDS = ["fastest", "balanced", "best"] as const;

/** The details of local AI: the hardware, the engine and the models. */
export function LocalDetails({ runtime, reload }: ReloadableAiRuntime) {
  const t = useT();
  const { local } = useSettings().ai;
  const isBuiltIn = local.engine === "builtin";
  return (
    <div className="flex flex-col gap-5">
      {runtime && <Hardware runtime={runtime} isBuiltInEngine={isBuiltIn} />}
      <Engine local={local} ollama={runtime?.ollama ?? null} reload={reload} />
      {isBuiltIn && runtime && (
        <>
          <ModelSets runtime={runtime} />
          <Speed speed={local.speed} runtime={runtime} />
        </>
      )}
      {!isBuiltIn && <OllamaModels local={local} known={runtime?.ollama.models ?? []} />}
      <p className="text-sm text-muted">{t("aip.perFeature.below")}</p>
      {isBuiltIn && <Models local={local} runtime={runtime} />}
      {/* A test result applies to one model only. */}
      <TestRow key={isBuiltIn ? "" : `${local.ollamaUrl} ${local.ollamaModel}`} />
    </div>
  );
}

interface EngineProps {
  local: AiLocalSettings;
  ollama: OllamaStatus | null;
  reload: () => void;
}

function Engine({ local, ollama, reload }: EngineProps) {
  const t = useT();
  const ollamaHint = ollama?.running
    ? t("aip.local.ollamaFound", {
        version: ollama.version ?? "",
        url: ollama.url,
        n: ollama.models.length,
      })
    : t("aip.local.ollamaNotFound", { url: ollama?.url || local.ollamaUrl });
  return (
    <div>
      <RadioCards
        label={t("aip.local.engine")}
        value={local.engine}
        onChange={(engine) => void editLocalAiSettings({ engine })}
        className="@2xl:grid-cols-2"
        choices={[
          { value: "builtin", title: t("aip.local.builtin"), hint: t("aip.local.builtinHint") },
          { value: "ollama", title: t("aip.local.ollama"), hint: ollamaHint },
        ]}
      />
      <div className="flex justify-end pt-1">
        <Button variant="quiet" size="sm" onClick={() => mail.ai.detectOllama().then(reload, showAiFailure)}>
          {t("aip.local.ollamaRefresh")}
        </Button>
      </div>
    </div>
  );
}

function Speed({ speed, runtime }: { speed: AiLocalSettings["speed"]; runtime: AiRuntimeView }) {
  const t = useT();
  const installed = runtime.models.filter(({ kind, installed }) => kind === "chat" && installed);
  return (
    <div>
      <RadioCards
        label={t("aip.speed.title")}
        value={speed}
        onChange={(value) => void editLocalAiSettings({ speed: value })}
        className="@2xl:grid-cols-3"
        choices={SPEEDS.map((value) => ({
          value,
          title: t(`aip.speed.${value}`),
          hint: t(`aip.speed.${value}Hint`),
        }))}
      />
      {installed.length === 1 && (
        <p className="pt-1.5 text-xs text-muted">{t("aip.speed.oneModel", { name: installed[0]!.name })}</p>
      )}
    </div>
  );
}

function OllamaModels({ local, known }: { local: AiLocalSettings; known: readonly string[] }) {
  const t = useT();
  const toOptions = (names: readonly string[]) => names.map((name) => ({ value: name, label: name }));
  const chosen = local.ollamaModel ? [local.ollamaModel] : [];
  return (
    <SettingGroup>
      <SettingTextField
        anchor={null}
        label={t("aip.local.ollamaUrl")}
        value={local.ollamaUrl}
        placeholder={local.ollamaUrl}
        onSave={(address) => address && void editLocalAiSettings({ ollamaUrl: address })}
      />
      <SettingSelect
        anchor={null}
        label={t("aip.local.ollamaModel")}
        value={local.ollamaModel}
        options={[
          { value: "", label: t("aip.local.ollamaPick") },
          ...toOptions([...new Set([...known, ...chosen])]),
        ]}
        onChange={(ollamaModel) => void editLocalAiSettings({ ollamaModel })}
      />
      <SettingSelect
        anchor={null}
        label={t("aip.local.ollamaEmbed")}
        value={local.ollamaEmbedModel}
        options={[{ value: "", label: t("aip.local.ollamaEmbedNone") }, ...toOptions(known)]}
        onChange={(ollamaEmbedModel) => void editLocalAiSettings({ ollamaEmbedModel })}
      />
    </SettingGroup>
  );
}

function Models({ local, runtime }: { local: AiLocalSettings; runtime: AiRuntimeView | null }) {
  const t = useT();
  const models = runtime?.models ?? [];
  const chat = models.filter(({ kind }) => kind === "chat");
  const search = models.filter(({ kind }) => kind === "embed");
  const isMissing = ({ installed }: LocalModelView) => !installed;
  /** The search model, which is downloaded along with the next chat model. */
  const companion = chat.some(isMissing) ? search.find(isMissing) : undefined;
  return (
    <section>
      <h2 className="pb-2 text-sm font-semibold">{t("aip.models.title")}</h2>
      {chat.length > 0 && !chat.some(({ installed }) => installed) && (
        <p className="pb-2 text-sm text-muted">{t("aip.models.noneYet")}</p>
      )}
      {companion && (
        <p className="pb-2 text-sm text-muted">
          {t("aip.models.companion", { size: formatBytes(companion.sizeBytes) })}
        </p>
      )}
      {models.length > 0 && (
        <div className="mb-3 divide-y rounded-lg border px-4">
          {[...chat, ...search].map((model) => (
            <ModelRow key={model.id} model={model} download={runtime?.downloads[model.id]} />
          ))}
        </div>
      )}
      <SettingGroup>
        <SettingSelect
          anchor={null}
          label={t("aip.local.gpu")}
          value={local.gpu}
          options={[
            { value: "auto", label: t("aip.local.gpuAuto") },
            { value: "cpu", label: t("aip.local.gpuCpu") },
          ]}
          onChange={(gpu) => void editLocalAiSettings({ gpu })}
        />
        <SettingSelect
          anchor={null}
          label={t("aip.local.idle")}
          value={String(local.idleMinutes)}
          options={IDLE_MINUTES.map((n) => ({
            value: String(n),
            label: n === 0 ? t("aip.local.idleNever") : t("aip.local.idleN", { n }),
          }))}
          onChange={(minutes) => void editLocalAiSettings({ idleMinutes: Number(minutes) })}
        />
      </SettingGroup>
    </section>
  );
}
