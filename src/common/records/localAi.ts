import type { AiProviderId, AiTask, AiUsageRecord } from "./ai";
import type { AiPreferences } from "./settings";

export interface HardwareInfo {
  totalRamBytes: number;
  freeRamBytes: number;
  /** Of the disk that holds the models; null when it can't be read. */
  freeDiskBytes: number | null;
  cpuModel: string;
  cpuCores: number;
  arch: string;
  gpuName: string | null;
  gpuUsable: boolean;
  verdict: "weak" | "small" | "good";
  /** How long a typical summary takes, by chat model. */
  expectedSummarySeconds: Record<string, number>;
}

export interface LocalModelView {
  id: string;
  kind: "chat" | "embed";
  name: string;
  /** The number of parameters as shown, such as "4B". */
  params: string;
  quant: string;
  sizeBytes: number;
  ramGb: number;
  license: string;
  licenseUrl: string;
  sourceUrl: string;
  /** Recommended in general, whatever the hardware of this computer. */
  recommended: boolean;
  /** The fast chat model, for quick jobs and weak computers. */
  small: boolean;
  /** From an earlier version of the program: listed only while it is installed or downloading. */
  legacy: boolean;
  licenseNote: string | null;
  installed: boolean;
  path: string | null;
}

export interface ModelDownloadState {
  id: string;
  status: "downloading" | "verifying" | "done" | "paused" | "error";
  received: number;
  total: number;
  bytesPerSec: number;
  /** "disk", "checksum", "cancelled", or "network: " and the detail. */
  error: string | null;
  /** With "disk": the free space that the download needs. */
  needBytes?: number;
}

export type EngineState = "stopped" | "loading" | "running" | "error";

/** A model that the engine's process has loaded. */
export interface LoadedModelView {
  id: string | null;
  name: string;
  kind: "chat" | "embed";
  bytes: number;
}

export interface EngineInfo {
  state: EngineState;
  error: string | null;
  modelId: string;
  modelName: string;
  modelSizeBytes: number;
  /** Null while the model isn't downloaded. */
  modelPath: string | null;
  memoryBytes: number | null;
  backend: "vulkan" | "cpu" | null;
  pid: number | null;
  loadedAt: string | null;
  /** 0: it is never stopped for being idle. */
  idleMinutes: number;
  loaded: LoadedModelView[];
  maxChatModels: number;
}

export interface OllamaStatus {
  running: boolean;
  url: string;
  version: string | null;
  models: string[];
}

/** The model that does a job; null while there is none. */
export interface TaskRoute {
  modelId: string | null;
  modelName: string | null;
  /** The user chose it for this job. */
  override: boolean;
}

/** The status of the maker's gateway. */
export interface CloudStatus {
  reachable: boolean;
  /** The gateway has a model available. */
  configured: boolean;
  provider: string | null;
  model: string | null;
  cheapModel: string | null;
  /** How many requests a computer may make per day. */
  dailyCap: number | null;
  /** The names of the models that the gateway limits. */
  limited: string[];
}

export type LastAiRequest = Required<
  Pick<AiUsageRecord, "at" | "latencyMs" | "ok" | "provider" | "model" | "feature">
>;

/** Everything that the AI page shows about what runs where. */
export interface AiRuntimeView {
  mode: AiPreferences["mode"];
  choiceMade: boolean;
  engine: EngineInfo;
  modelsDir: string;
  models: LocalModelView[];
  downloads: Record<string, ModelDownloadState>;
  hardware: HardwareInfo;
  ollama: OllamaStatus;
  provider: AiProviderId | "ollama" | null;
  model: string | null;
  /** An address, or "this-pc". */
  endpoint: string | null;
  /** The latest call since the program started. */
  lastRequest: LastAiRequest | null;
  /** Only in the mode "nuvelo". */
  cloud: CloudStatus | null;
  routing: Record<AiTask, TaskRoute>;
}
