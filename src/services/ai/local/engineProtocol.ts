import type { EngineState } from "../../../common/records/localAi";

/** The messages between the core and the process that runs the models. */

/** Which chat model to load, and how. */
export interface ModelLoad {
  modelPath: string;
  /** `auto` uses the graphics card if it works. A process's first job decides for all later ones. */
  gpu: "auto" | "cpu";
  /** The largest context, in tokens. */
  contextMax: number;
  /** How many chat models may stay in memory. */
  chatModelsMax: number;
}

export interface CompletionJob {
  id: string;
  system?: string;
  question: string;
  maxTokens?: number;
}

export interface EmbeddingJob {
  id: string;
  texts: string[];
  modelPath: string;
  gpu: ModelLoad["gpu"];
}

/** Jobs run one at a time; `abort` and `stats` are handled immediately. */
export type LlmWorkerRequest =
  | ({ type: "load" } & ModelLoad)
  | ({ type: "complete" } & CompletionJob & ModelLoad)
  | ({ type: "embed" } & EmbeddingJob)
  | { type: "abort"; id: string }
  | { type: "stats" };

export interface LoadedModel {
  path: string;
  kind: "chat" | "embed";
  bytes: number;
  /** How many tokens a question and its answer may have together. */
  contextTokens: number;
}

/** The error of a completion that may succeed with a shorter text. */
export const TOO_LONG = "too long";

export type EngineBackend = "vulkan" | "cpu";

export interface CompletionResult {
  text: string;
  inputTokens: number;
  outputTokens: number;
  /** The answer hit the output limit. */
  isCutOff: boolean;
}

export interface EmbeddingResult {
  /** One for each text, in their order. */
  vectors: number[][];
  tokens: number;
}

export type LlmWorkerReply =
  /** The first message: the process now accepts requests. */
  | { type: "ready" }
  | {
      type: "state";
      state: Exclude<EngineState, "stopped">;
      /** The chat model that this is about. */
      path: string;
      backend: EngineBackend | null;
      loaded: LoadedModel[];
      error?: string;
    }
  | { type: "stats"; rss: number; backend: EngineBackend; loaded: LoadedModel[] }
  | ({ type: "result"; id: string } & CompletionResult)
  | ({ type: "embedded"; id: string } & EmbeddingResult)
  | { type: "error"; id: string; message: string };
