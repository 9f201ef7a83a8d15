import { withoutTrailingSlashes } from "../../../common/hosts";
import type { AiTask } from "../../../common/records/ai";
import type { AiLocalSettings } from "../../../common/records/settings";
import { AiError, codedAiError } from "../aiError";
import type { AiCompletion, AiEmbedding, AiProvider, AiRequest, Embed, EmbedPurpose } from "../provider";
import { OpenAiProvider } from "../providers/openAi";
import { pickOllamaModel } from "./modelChoice";
import { OLLAMA_CONTEXT_TOKENS } from "./ollama";

/** The user's own Ollama server. */
export class OllamaProvider implements AiProvider {
  readonly id = "local";
  readonly model: string;

  constructor(
    private readonly settings: AiLocalSettings,
    /** The search model of the built-in engine, if it is installed. */
    private readonly searchModel: () => Embed | null,
  ) {
    this.model = settings.ollamaModel;
  }

  capabilities = () => ({ embed: Boolean(this.settings.ollamaEmbedModel || this.searchModel()) });

  async contextTokens(task: AiTask): Promise<number> {
    const { model } = pickOllamaModel(task, this.settings);
    const contextTokens = this.client(model).contextTokens();
    return (await contextTokens.catch((error) => this.fail(error, model))) ?? OLLAMA_CONTEXT_TOKENS;
  }

  async complete(request: AiRequest): Promise<AiCompletion> {
    const { model } = pickOllamaModel(request.task, this.settings);
    if (!model) throw codedAiError("invalid", "ollama-unavailable", "Pick an Ollama model on the AI page.");
    const completion = this.client(model).complete({ contextTokens: OLLAMA_CONTEXT_TOKENS, ...request });
    return { ...(await completion.catch((error) => this.fail(error, model))), model };
  }

  async embed(texts: string[], purpose?: EmbedPurpose): Promise<AiEmbedding> {
    const model = this.settings.ollamaEmbedModel;
    if (model)
      return this.client(this.model)
        .embed(texts)
        .catch((error) => this.fail(error, model));
    const embed = this.searchModel();
    if (!embed) throw new AiError("invalid", "No embedding model configured for Ollama.");
    return embed(texts, purpose);
  }

  private client(model: string): OpenAiProvider {
    const { ollamaUrl, ollamaEmbedModel: embedModel } = this.settings;
    const baseUrl = `${withoutTrailingSlashes(ollamaUrl)}/v1`;
    return new OpenAiProvider({ provider: "custom", baseUrl, model, embedModel });
  }

  private fail(error: unknown, model: string): never {
    const { kind, status } = error as AiError;
    if (kind === "network") {
      throw codedAiError(
        "unavailable",
        "ollama-unavailable",
        `Ollama isn't answering at ${this.settings.ollamaUrl}. Start Ollama, or pick the built-in engine on the AI page.`,
      );
    }
    if (status === 404) {
      const text = `Ollama doesn't have the model "${model}". Pick another one on the AI page.`;
      throw codedAiError("invalid", "ollama-unavailable", text, { status });
    }
    throw error;
  }
}
