import { type ReactNode, useId } from "react";
import { type AiSwitch, canAiRunAutomatically } from "../../../common/aiSwitches";
import type { AiTask } from "../../../common/records/ai";
import type { AiRuntimeView } from "../../../common/records/localAi";
import type { AiPreferences } from "../../../common/records/settings";
import { useT } from "../../i18n/useT";
import { useSettings } from "../../settings/useSettings";
import { Chip } from "../../ui/Chip";
import { Select } from "../../ui/Select";
import { Switch } from "../../ui/Switch";
import { editAiSettings } from "../shared/editAiSettings";

interface FeatureRowProps {
  name: AiSwitch;
  /** When the feature runs. "autoOption": on click, or automatically if the user switches that on. */
  runs: "click" | "auto" | "autoOption" | "autoNoModel" | "plugin";
  /** The jobs that can each have a model of their own. */
  tasks: readonly AiTask[];
  /** Only while AI runs on this computer. */
  runtime: AiRuntimeView | null;
  /** Settings of the feature, shown while it is on. */
  children?: ReactNode;
}

/** The switch's own state: it can be changed while AI as a whole is off. */
function isOn(ai: AiPreferences, name: AiSwitch): boolean {
  return name in ai.features ? ai.features[name as keyof typeof ai.features] : ai[name as "followUps"];
}

const setFeatureOn = (name: AiSwitch, on: boolean) =>
  editAiSettings((ai) =>
    name in ai.features ? { features: { ...ai.features, [name]: on } } : { [name]: on },
  );

/** One AI feature: its switch, when it runs, and which model it uses. */
export function FeatureRow({ name, runs, tasks, runtime, children }: FeatureRowProps) {
  const t = useT();
  const id = useId();
  const { ai } = useSettings();
  const on = isOn(ai, name);
  const isWaiting = on && runs !== "click" && runs !== "autoNoModel" && !canAiRunAutomatically(ai);
  return (
    <div data-setting={`ai:${name}`} className="py-3">
      <div className="flex items-center gap-6">
        <div className="min-w-0 flex-1">
          <div className="flex flex-wrap items-center gap-x-2 gap-y-1">
            <label htmlFor={id} className="text-sm font-medium">
              {t(`aip.f.${name}`)}
            </label>
            <Chip tone={runs === "click" ? undefined : "bg-caution-soft text-caution"} className="max-w-none">
              {t(`aip.f.runs.${runs}`)}
            </Chip>
          </div>
          <p className="text-xs text-pretty text-muted">{t(`aip.f.${name}Hint`)}</p>
          {isWaiting && <p className="text-xs text-pretty text-caution">{t("ai.waitsForChoice")}</p>}
        </div>
        <Switch id={id} checked={on} onChange={(checked) => void setFeatureOn(name, checked)} />
      </div>
      {on && runtime && tasks.length > 0 && (
        <div className="flex flex-wrap gap-x-4 gap-y-2 pt-2">
          {tasks.map((task) => (
            <TaskModel key={task} task={task} isNamed={tasks.length > 1} runtime={runtime} />
          ))}
        </div>
      )}
      {on && children && <div className="mt-1 border-l-2 pl-4">{children}</div>}
    </div>
  );
}

interface TaskModelProps {
  task: AiTask;
  isNamed: boolean;
  runtime: AiRuntimeView;
}

/** The local model that handles a task. */
function TaskModel({ task, isNamed, runtime }: TaskModelProps) {
  const t = useT();
  const { local } = useSettings().ai;
  const settingKey = local.engine === "ollama" ? "ollamaFeatureModels" : "featureModels";
  const models =
    local.engine === "ollama"
      ? runtime.ollama.models.map((name) => ({ value: name, label: name }))
      : runtime.models
          .filter(({ kind, installed }) => kind === "chat" && installed)
          .map(({ id, name }) => ({ value: id, label: name }));
  const { override, modelName } = runtime.routing[task];
  const automaticLabel =
    !override && modelName ? t("aip.perFeature.autoWith", { name: modelName }) : t("aip.perFeature.auto");
  const choose = (model: string) =>
    editAiSettings((ai) => {
      const { [task]: _before, ...others } = ai.local[settingKey];
      return { local: { ...ai.local, [settingKey]: model ? { ...others, [task]: model } : others } };
    });
  return (
    <span className="inline-flex items-center gap-2 text-xs text-muted">
      {isNamed && t(`aip.task.${task}`)}
      <Select
        label={`${t("aip.perFeature.title")}, ${t(`aip.task.${task}`)}`}
        value={local[settingKey][task] ?? ""}
        options={[{ value: "", label: automaticLabel }, ...models]}
        onChange={(model) => void choose(model)}
        className="h-7! text-xs! text-ink"
      />
    </span>
  );
}
