import { totalmem } from "node:os";
import type { AiTask } from "../../../common/records/ai";
import type { AiLocalSettings } from "../../../common/records/settings";
import type { Embed } from "../provider";
import type { ModelLoad } from "./engineProtocol";
import { type Graphics, maxChatModels } from "./hardware";
import type { LocalEngine } from "./localEngine";
import { DEFAULT_CHAT_MODEL, type LocalModelSpec } from "./modelCatalog";
import { type ChatModelPick, pickChatModel } from "./modelChoice";
import type { ModelDownloader } from "./modelDownloader";

const CONTEXT_TOKENS = 8192;

interface Parts {
  catalog: readonly LocalModelSpec[];
  downloader: ModelDownloader;
  engine: LocalEngine;
  settings(): AiLocalSettings;
  graphics(): Promise<Graphics>;
}

/** The models that are on the disk, and how the engine is to run them. */
export class InstalledModels {
  readonly chatModels: readonly LocalModelSpec[];
  readonly searchModel: LocalModelSpec;

  constructor(private readonly parts: Parts) {
    const { catalog } = parts;
    this.chatModels = catalog.filter(({ kind }) => kind === "chat");
    this.searchModel = catalog.find(({ kind }) => kind === "embed")!;
  }

  /** Chooses the chat model for a task. */
  chatFor(task: AiTask | undefined): ChatModelPick {
    const { settings, downloader } = this.parts;
    return pickChatModel(task, settings(), this.chatModels, downloader.isInstalled);
  }

  /** The model that writes letters, or will once it is installed. */
  get writingModel(): LocalModelSpec {
    const isDefault = ({ id }: LocalModelSpec) => id === DEFAULT_CHAT_MODEL;
    return this.chatFor("draft").spec ?? this.chatModels.find(isDefault) ?? this.chatModels[0]!;
  }

  async loadOptionsFor(model: LocalModelSpec): Promise<ModelLoad> {
    return {
      modelPath: this.parts.downloader.pathFor(model),
      gpu: await this.gpu(),
      contextMax: CONTEXT_TOKENS,
      chatModelsMax: maxChatModels(totalmem()),
    };
  }

  /** Embeds with the search model; null while that isn't installed. */
  embedder(): Embed | null {
    const { downloader, engine } = this.parts;
    const { id: model, prefixes } = this.searchModel;
    if (!downloader.isInstalled(this.searchModel)) return null;
    const modelPath = downloader.pathFor(this.searchModel);
    return async (texts, purpose = "document") => {
      const vectors: number[][] = [];
      let inputTokens = 0;
      // One at a time, so that a request from the user waits for only one text.
      for (const text of texts) {
        const marked = `${prefixes?.[purpose] ?? ""}${text}`;
        const answer = await engine.embed({ modelPath, texts: [marked], gpu: await this.gpu() });
        vectors.push(...answer.vectors);
        inputTokens += answer.tokens;
      }
      return { vectors, model, usage: { inputTokens, outputTokens: 0 } };
    };
  }

  private async gpu(): Promise<ModelLoad["gpu"]> {
    const { settings, graphics } = this.parts;
    return settings().gpu !== "cpu" && (await graphics()).isUsable ? "auto" : "cpu";
  }
}
