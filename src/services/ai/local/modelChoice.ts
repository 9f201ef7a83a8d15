import type { AiTask } from "../../../common/records/ai";
import type { AiLocalSettings } from "../../../common/records/settings";
import {
  DEFAULT_CHAT_MODEL,
  LEGACY_SMALL_MODEL,
  type LocalModelSpec,
  SMALL_CHAT_MODEL,
} from "./modelCatalog";

/** Chooses the chat model for a job. */

/** A small model does these just as well, and faster. */
const LIGHT_TASKS: readonly AiTask[] = ["grammar", "test"];

export interface ChatModelPick {
  /** Null: no chat model is installed. */
  spec: LocalModelSpec | null;
  /** The one to install for the job. */
  wanted: LocalModelSpec;
  /** The user chose this model for this job. */
  override: boolean;
}

export function pickChatModel(
  task: AiTask | undefined,
  { speed, featureModels, model }: AiLocalSettings,
  chatModels: readonly LocalModelSpec[],
  isInstalled: (model: LocalModelSpec) => boolean,
): ChatModelPick {
  const modelById = (id: string | undefined) => chatModels.find((spec) => spec.id === id);
  const chosen = task && modelById(featureModels[task]);
  const isSmallEnough =
    speed === "fastest" || (speed !== "best" && task !== undefined && LIGHT_TASKS.includes(task));
  const wanted = chosen ?? modelById(isSmallEnough ? SMALL_CHAT_MODEL : DEFAULT_CHAT_MODEL) ?? chatModels[0]!;
  // No screen sets `model`, but it may hold a choice from an earlier version.
  const inOrder = [
    wanted,
    ...[DEFAULT_CHAT_MODEL, SMALL_CHAT_MODEL, model, LEGACY_SMALL_MODEL].map(modelById),
    ...chatModels,
  ];
  const spec = inOrder.find((one) => one && isInstalled(one)) ?? null;
  return { spec, wanted, override: spec !== null && spec === chosen };
}

/** Chooses the model on the user's Ollama server; an empty name means none. */
export function pickOllamaModel(
  task: AiTask | undefined,
  { ollamaFeatureModels, ollamaModel }: AiLocalSettings,
): { model: string; override: boolean } {
  const chosen = (task && ollamaFeatureModels[task]?.trim()) || "";
  return { model: chosen || ollamaModel.trim(), override: chosen !== "" };
}
