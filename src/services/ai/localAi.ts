import type { AiTask } from "../../common/records/ai";
import type {
  EngineInfo,
  HardwareInfo,
  LocalModelView,
  ModelDownloadState,
  OllamaStatus,
  TaskRoute,
} from "../../common/records/localAi";
import type { AiProvider, Embed } from "./provider";

/**
 * Local AI as the AI service sees it: the provider, the embedder, and the models and engine that the AI page
 * shows.
 */
export interface LocalAi {
  /** The folder of the downloaded models; it need not exist yet. */
  readonly modelsDir: string;
  /** `stop` frees its memory; the next question starts it again. */
  readonly engine: { stop(): void };

  /** The built-in engine or Ollama, as the settings say. */
  provider(): AiProvider;
  /** Changes whenever `provider` would return a different one. */
  fingerprint(): string;
  /** Whether a chat model is available. */
  canChat(): boolean;
  /** The search model; null while it isn't downloaded. */
  embedder(): Embed | null;
  /** The model for writing. */
  chatSpec(): { name: string };

  engineInfo(): EngineInfo;
  models(): LocalModelView[];
  downloads(): Record<string, ModelDownloadState>;
  hardware(): Promise<HardwareInfo>;
  /** The status of the user's Ollama server. Reuses a recent answer, unless `force` is set. */
  ollama(force?: boolean): Promise<OllamaStatus>;
  routing(): Record<AiTask, TaskRoute>;

  /** Only starts the download; `downloads` reports its progress. */
  download(id: string): void;
  downloadModelSet(kind: "fast" | "full"): void;
  /** Pauses the download of a model; `download` resumes it. */
  pause(id: string): void;
  /** Stops the download of a model and deletes its partial file. */
  cancel(id: string): void | Promise<void>;
  /** Deletes a downloaded model. */
  remove(id: string): Promise<void>;

  /** Stops the engine when the program quits. Downloads can be resumed later. */
  stop(): Promise<void>;
}

/** Creates the local AI, which calls `onChange` when a download, the engine or an installed model changes. */
export type CreateLocalAi = (onChange: () => void) => LocalAi;
