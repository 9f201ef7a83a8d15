import { availableParallelism } from "node:os";
import type {
  Llama,
  LlamaContext,
  LlamaContextSequence,
  LlamaEmbeddingContext,
  LlamaModel,
} from "node-llama-cpp";
import type { EmbeddingJob, EmbeddingResult, EngineBackend, LoadedModel, ModelLoad } from "../engineProtocol";

export interface LoadedChat {
  path: string;
  model: LlamaModel;
  context: LlamaContext;
  /** The context's only sequence. It is cleared before each use. */
  sequence: LlamaContextSequence;
  usedAt: number;
}

interface LoadedEmbedder {
  path: string;
  model: LlamaModel;
  context: LlamaEmbeddingContext;
  contextTokens: number;
}

const CONTEXT_TOKENS_MIN = 2048;
const EMBED_TOKENS_MAX = 2048;
/** For those that the library adds at the beginning and the end of a text. */
const EMBED_SPARE_TOKENS = 4;

export const engineThreads = (processors: number) => Math.max(2, Math.min(8, Math.floor(processors / 2)));
const threads = engineThreads(availableParallelism());

/** The library is slow to load, so it is imported for the first job. It may not be installed. */
const importLibrary = () =>
  import("node-llama-cpp").catch((error) => {
    throw error.code === "ERR_MODULE_NOT_FOUND" ? new Error("it is not installed") : error;
  });

/** The models in memory: one or two chat models and the search model. */
export class Models {
  backend: EngineBackend = "cpu";
  private engine: Llama | null = null;
  private readonly chats = new Map<string, LoadedChat>();
  private embedder: LoadedEmbedder | null = null;

  constructor(private readonly onLoading: (path: string) => void) {}

  list(): LoadedModel[] {
    const chats = [...this.chats.values()].map(
      ({ path, model, context }): LoadedModel => ({
        path,
        kind: "chat",
        bytes: model.size + stateSize(context),
        contextTokens: context.contextSize,
      }),
    );
    if (!this.embedder) return chats;
    const { path, model, contextTokens } = this.embedder;
    return [...chats, { path, kind: "embed", bytes: model.size, contextTokens }];
  }

  async loadChat(load: ModelLoad): Promise<LoadedChat> {
    const { modelPath, gpu, chatModelsMax } = load;
    const loaded = this.chats.get(modelPath);
    if (loaded) {
      loaded.usedAt = Date.now();
      return loaded;
    }
    this.onLoading(modelPath);
    await this.makeRoom(Math.max(1, Math.min(2, chatModelsMax || 1)));
    let chat = await openChat(await this.getEngine(gpu), load);
    if (this.backend === "vulkan" && !(await isSane(chat))) {
      await freeChat(chat);
      chat = await openChat(await this.resetToCpu(), load);
    }
    this.chats.set(modelPath, chat);
    return chat;
  }

  private async makeRoom(limit: number): Promise<void> {
    while (this.chats.size >= limit) {
      const [oldest] = [...this.chats.values()].sort((a, b) => a.usedAt - b.usedAt);
      this.chats.delete(oldest!.path);
      await freeChat(oldest!);
    }
  }

  async embed({ texts, modelPath, gpu }: EmbeddingJob): Promise<EmbeddingResult> {
    const { model, context, contextTokens } = await this.getEmbedder(modelPath, gpu);
    const vectors: number[][] = [];
    let tokens = 0;
    for (const text of texts) {
      const start = model.tokenize(text).slice(0, contextTokens - EMBED_SPARE_TOKENS);
      tokens += start.length;
      vectors.push([...(await context.getEmbeddingFor(start)).vector]);
    }
    return { vectors, tokens };
  }

  private async getEmbedder(path: string, gpu: ModelLoad["gpu"]): Promise<LoadedEmbedder> {
    const engine = await this.getEngine(gpu);
    if (this.embedder?.path === path) return this.embedder;
    await this.freeEmbedder();
    const model = await engine.loadModel({ modelPath: path });
    try {
      // The engine aborts if a text is longer than the model's own limit.
      const contextTokens = Math.min(EMBED_TOKENS_MAX, model.trainContextSize);
      // If a text were split into several batches, only its end would count.
      const sizes = { contextSize: contextTokens, batchSize: contextTokens };
      const context = await model.createEmbeddingContext({ ...sizes, threads });
      this.embedder = { path, model, context, contextTokens };
      return this.embedder;
    } catch (error) {
      await free(model);
      throw error;
    }
  }

  private async freeEmbedder(): Promise<void> {
    const loaded = this.embedder;
    this.embedder = null;
    await free(loaded?.context, loaded?.model);
  }

  /** Only the first job's choice counts; a different one takes effect in the next process. */
  private async getEngine(gpu: ModelLoad["gpu"]): Promise<Llama> {
    if (this.engine) return this.engine;
    const engine =
      (gpu === "auto" && (await startEngine("auto").catch(() => null))) || (await startEngine(false));
    // The Vulkan build also starts when it finds no usable card, and then computes on the processor.
    const hasCard = engine.gpu === "vulkan" && (await engine.getGpuDeviceNames()).length > 0;
    this.backend = hasCard ? "vulkan" : "cpu";
    this.engine = engine;
    return engine;
  }

  /** For the rest of this process. */
  private async resetToCpu(): Promise<Llama> {
    for (const chat of this.chats.values()) await freeChat(chat);
    this.chats.clear();
    await this.freeEmbedder();
    await free(this.engine);
    this.engine = null;
    return this.getEngine("cpu");
  }
}

async function startEngine(gpu: "auto" | false): Promise<Llama> {
  const { getLlama, LlamaLogLevel } = await importLibrary();
  return getLlama({
    gpu,
    build: "never",
    skipDownload: true,
    progressLogs: false,
    logLevel: LlamaLogLevel.error,
  });
}

async function openChat(engine: Llama, { modelPath, contextMax }: ModelLoad): Promise<LoadedChat> {
  const model = await engine.loadModel({ modelPath });
  try {
    const contextSize = { min: CONTEXT_TOKENS_MIN, max: Math.max(CONTEXT_TOKENS_MIN, contextMax) };
    const context = await model.createContext({ contextSize, sequences: 1, threads });
    return { path: modelPath, model, context, sequence: context.getSequence(), usedAt: Date.now() };
  } catch (error) {
    await free(model);
    throw error;
  }
}

/** Some graphics drivers silently produce wrong results. */
async function isSane({ sequence }: LoadedChat): Promise<boolean> {
  const { LlamaChatSession } = await importLibrary();
  const systemPrompt = "You are a helpful assistant.";
  const session = new LlamaChatSession({ contextSequence: sequence, systemPrompt });
  try {
    const answer = await session.prompt("Reply with the single word OK.", { maxTokens: 6, temperature: 0 });
    return /[a-z]/i.test(answer);
  } catch {
    return false;
  } finally {
    session.dispose();
    await sequence.clearHistory().catch(() => {});
  }
}

/** Zero if it can't be determined. */
function stateSize(context: LlamaContext): number {
  try {
    return context.stateSize;
  } catch {
    return 0;
  }
}

const freeChat = ({ sequence, context, model }: LoadedChat) => free(sequence, context, model);

/**
 * Frees them one after another, in order. Anything that can't be freed is released when the process exits.
 */
async function free(...things: ({ dispose(): unknown } | null | undefined)[]): Promise<void> {
  for (const thing of things) {
    try {
      await thing?.dispose();
    } catch {}
  }
}
