import type { AiTask } from "../../../common/records/ai";
import { AiError, codedAiError } from "../aiError";
import type { AiCompletion, AiEmbedding, AiProvider, AiRequest, EmbedPurpose } from "../provider";
import { withJsonInstruction } from "../providers/config";
import type { ModelLoad } from "./engineProtocol";
import type { InstalledModels } from "./installedModels";
import type { LocalEngine } from "./localEngine";

/** Runs the downloaded models in the engine that comes with the program. */
export class BuiltinProvider implements AiProvider {
  readonly id = "local";

  constructor(
    readonly model: string,
    private readonly engine: LocalEngine,
    private readonly models: InstalledModels,
  ) {}

  capabilities = () => ({ embed: this.models.embedder() !== null });

  /** As large as memory allows, which is only known once the model is loaded. */
  async contextTokens(task: AiTask): Promise<number> {
    const { load } = await this.modelFor(task);
    return (await this.engine.load(load)).contextTokens;
  }

  async complete(request: AiRequest): Promise<AiCompletion> {
    const { id, load } = await this.modelFor(request.task);
    const { question, maxTokens, signal } = request;
    const system = request.json ? withJsonInstruction(request.system) : request.system;
    const answer = await this.engine.complete(load, { system, question, maxTokens }, signal);
    const { text, inputTokens, outputTokens, isCutOff } = answer;
    return { text, model: id, usage: { inputTokens, outputTokens }, isCutOff };
  }

  async embed(texts: string[], purpose?: EmbedPurpose): Promise<AiEmbedding> {
    const embed = this.models.embedder();
    if (!embed) throw new AiError("invalid", "No local search helper is installed.");
    return embed(texts, purpose);
  }

  /** The installed chat model for a task, and how to load it. */
  private async modelFor(task: AiTask | undefined): Promise<{ id: string; load: ModelLoad }> {
    const { spec, wanted } = this.models.chatFor(task);
    if (!spec) {
      const text = `The AI model for On this PC (${wanted.name}) isn't downloaded yet.`;
      throw codedAiError("unavailable", "local-no-model", text);
    }
    return { id: spec.id, load: await this.models.loadOptionsFor(spec) };
  }
}
