import { mkdir } from "node:fs/promises";
import { totalmem } from "node:os";
import { basename, join } from "node:path";
import { AI_TASKS, type AiTask } from "../../../common/records/ai";
import type {
  EngineInfo,
  HardwareInfo,
  LocalModelView,
  ModelDownloadState,
  OllamaStatus,
  TaskRoute,
} from "../../../common/records/localAi";
import type { AiLocalSettings } from "../../../common/records/settings";
import type { WorkerProcess } from "../../../desktop/desktop";
import { ExpiringCache } from "../expiringCache";
import type { AiProvider, Embed } from "../provider";
import { BuiltinProvider } from "./builtinProvider";
import { describeHardware, type Graphics, maxChatModels } from "./hardware";
import { InstalledModels } from "./installedModels";
import { LocalEngine } from "./localEngine";
import {
  DEFAULT_CHAT_MODEL,
  EMBED_MODEL,
  type LocalModelSpec,
  MODEL_HOST,
  modelsFor,
  SMALL_CHAT_MODEL,
} from "./modelCatalog";
import { pickOllamaModel } from "./modelChoice";
import { freeDiskBytes, ModelDownloader } from "./modelDownloader";
import { detectOllama } from "./ollama";
import { OllamaProvider } from "./ollamaProvider";

const OLLAMA_CACHE_MS = 15_000;

const MODEL_SETS = {
  fast: [SMALL_CHAT_MODEL, EMBED_MODEL],
  full: [DEFAULT_CHAT_MODEL, SMALL_CHAT_MODEL, EMBED_MODEL],
};

export interface LocalAiOptions {
  /** The folder for all local AI files. */
  root: string;
  /** Read on every use. */
  settings(): AiLocalSettings;
  /** Starts the process that runs the models. */
  fork(): WorkerProcess;
  graphics(): Promise<Graphics>;
  onChange(): void;
  /** Overrides the public host of the models. */
  modelBaseUrl?: string | null;
  /** Overrides the catalogue. */
  catalog?: readonly LocalModelSpec[];
}

/** AI on this computer: its models, the engine that runs them, and the user's Ollama. */
export class LocalAiManager {
  /** The folder of the downloaded models; it need not exist yet. */
  readonly modelsDir: string;
  readonly engine: LocalEngine;
  private readonly catalog: readonly LocalModelSpec[];
  private readonly downloader: ModelDownloader;
  private readonly installedModels: InstalledModels;
  private readonly ollamaStatus = new ExpiringCache(detectOllama, OLLAMA_CACHE_MS);

  constructor(private readonly options: LocalAiOptions) {
    const { root, settings, fork, graphics, onChange, modelBaseUrl } = options;
    this.modelsDir = join(root, "models");
    this.catalog = options.catalog ?? modelsFor(process.arch);
    this.downloader = new ModelDownloader({
      dir: this.modelsDir,
      baseUrl: modelBaseUrl || MODEL_HOST,
      onChange,
    });
    this.engine = new LocalEngine({ fork, onChange, idleMinutes: () => settings().idleMinutes });
    const { catalog, downloader, engine } = this;
    this.installedModels = new InstalledModels({ catalog, downloader, engine, settings, graphics });
  }

  /** The built-in engine or Ollama, as the settings say. */
  provider(): AiProvider {
    const settings = this.options.settings();
    return settings.engine === "ollama"
      ? new OllamaProvider(settings, () => this.embedder())
      : new BuiltinProvider(this.chatSpec().id, this.engine, this.installedModels);
  }

  /** Changes whenever `provider` would return a different one. */
  fingerprint(): string {
    const installed = this.catalog.filter(this.downloader.isInstalled).map(({ id }) => id);
    return JSON.stringify([this.options.settings(), installed]);
  }

  /** Whether a chat model is available. */
  canChat(): boolean {
    const { engine, ollamaModel } = this.options.settings();
    return engine === "ollama" ? ollamaModel !== "" : this.installedModels.chatFor("draft").spec !== null;
  }

  /** The search model; null while it isn't downloaded. */
  embedder = (): Embed | null => this.installedModels.embedder();
  /** The model for writing. */
  chatSpec = (): LocalModelSpec => this.installedModels.writingModel;

  engineInfo(): EngineInfo {
    const { state, error, processInfo } = this.engine;
    const atPath = (path: string | undefined) =>
      this.catalog.find((model) => this.downloader.pathFor(model) === path);
    const shownModel = atPath(processInfo?.lastChatModel?.path) ?? this.chatSpec();
    return {
      state,
      error,
      modelId: shownModel.id,
      modelName: shownModel.name,
      modelSizeBytes: shownModel.sizeBytes,
      modelPath: this.pathOf(shownModel),
      memoryBytes: processInfo?.rss ?? null,
      backend: processInfo?.backend ?? null,
      pid: processInfo?.pid ?? null,
      loadedAt: processInfo?.lastChatModel?.since ?? null,
      idleMinutes: this.options.settings().idleMinutes,
      loaded: (processInfo?.loaded ?? []).map(({ path, kind, bytes }) => {
        const model = atPath(path);
        return { id: model?.id ?? null, name: model?.name ?? basename(path), kind, bytes };
      }),
      maxChatModels: maxChatModels(totalmem()),
    };
  }

  private pathOf = (model: LocalModelSpec): string | null =>
    this.downloader.isInstalled(model) ? this.downloader.pathFor(model) : null;

  /** A `legacy` model, from an earlier version of this program, is listed only if it is installed or downloading. */
  models(): LocalModelView[] {
    return this.catalog
      .filter(
        (model) => !model.legacy || this.downloader.isInstalled(model) || this.downloader.isActive(model.id),
      )
      .map((model) => {
        const { id, kind, name, params, quant, sizeBytes, ramGb, license, licenseUrl } = model;
        const path = this.pathOf(model);
        return {
          ...{ id, kind, name, params, quant, sizeBytes, ramGb, license, licenseUrl },
          sourceUrl: `${MODEL_HOST}/${model.repo}`,
          recommended: model.recommended ?? false,
          small: model.small ?? false,
          legacy: model.legacy ?? false,
          licenseNote: model.licenseNote ?? null,
          installed: path !== null,
          path,
        };
      });
  }

  downloads(): Record<string, ModelDownloadState> {
    const states = this.catalog.flatMap((model) => this.downloader.state(model) ?? []);
    return Object.fromEntries(states.map((state) => [state.id, state]));
  }

  async hardware(): Promise<HardwareInfo> {
    await mkdir(this.modelsDir, { recursive: true }).catch(() => {});
    const free = await freeDiskBytes(this.modelsDir);
    return describeHardware(await this.options.graphics(), free, this.installedModels.chatModels);
  }

  /** The status of the user's Ollama server. Reuses a recent answer, unless `force` is set. */
  ollama(force = false): Promise<OllamaStatus> {
    return this.ollamaStatus.get(this.options.settings().ollamaUrl, force);
  }

  routing(): Record<AiTask, TaskRoute> {
    const route = (task: AiTask): TaskRoute => {
      const settings = this.options.settings();
      if (settings.engine === "ollama") {
        const { model, override } = pickOllamaModel(task, settings);
        return { modelId: model || null, modelName: model || null, override };
      }
      const { spec, override } = this.installedModels.chatFor(task);
      return { modelId: spec?.id ?? null, modelName: spec?.name ?? null, override };
    };
    return Object.fromEntries(AI_TASKS.map((task) => [task, route(task)])) as Record<AiTask, TaskRoute>;
  }

  /** Only starts the download; `downloads` reports its progress. */
  download(id: string): void {
    const model = this.model(id);
    if (!model) throw new Error("Unknown model");
    void this.downloader.start(model);
    // Also download the search model, so that the mailbox can be searched by meaning.
    if (model.kind === "chat") void this.downloader.start(this.installedModels.searchModel);
  }

  downloadModelSet(kind: "fast" | "full"): void {
    for (const id of MODEL_SETS[kind]) {
      const model = this.model(id);
      if (model) void this.downloader.start(model);
    }
  }

  /** Pauses the download of a model; `download` resumes it. */
  pause(id: string): void {
    this.downloader.pause(id);
  }

  /** Stops the download of a model and deletes its partial file. */
  async cancel(id: string): Promise<void> {
    const model = this.model(id);
    if (model) await this.downloader.cancel(model);
    this.options.onChange();
  }

  /** Deletes a downloaded model. */
  async remove(id: string): Promise<void> {
    const model = this.model(id);
    if (!model) return;
    const path = this.downloader.pathFor(model);
    const { processInfo } = this.engine;
    // The engine would keep the model in memory, and on some systems keep its file locked.
    if (processInfo && (model.kind === "embed" || processInfo.loaded.some((one) => one.path === path)))
      this.engine.stop();
    await this.downloader.remove(model);
    this.options.onChange();
  }

  /** For when the program quits. Downloads can be resumed later. */
  async stop(): Promise<void> {
    this.engine.stop();
    await this.downloader.stopAll();
  }

  private model = (id: string) => this.catalog.find((model) => model.id === id);
}

/** Creates the local AI, which calls `onChange` when a download, the engine or an installed model changes. */
export type CreateLocalAi = (onChange: () => void) => LocalAiManager;
