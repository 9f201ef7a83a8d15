import type { AiProviderId, AiStatusView, AiUsageRecord } from "../../common/records/ai";
import { AiError, codedAiError, TooLongError } from "./aiError";
import { buildPrompt } from "./prompts/buildPrompt";
import type { AiCall } from "./prompts/features";
import { sanitizeOutput } from "./prompts/mailData";
import type { AiCompletion, AiEmbedding, AiProvider, EmbedPurpose } from "./provider";
import type { ProviderConfig } from "./providers/config";
import { createProvider } from "./providers/createProvider";
import type { NuveloGateway } from "./providers/gateway";
import { gatewayUnavailableError } from "./providers/gatewayErrors";

/** How long a failing provider is skipped. */
const UNHEALTHY_MS = 5 * 60 * 1000;

/** A context of this size isn't halved again, since that would leave hardly any room for the text. */
const CONTEXT_TOKENS_MIN = 1000;

export interface RouterOptions {
  /** AI on this computer. */
  local?: AiProvider;
  /** The service that the user has a key for. */
  ownKeyConfig?: ProviderConfig;
  gateway?: NuveloGateway;
  /** The gateway may answer when the user's own service can't. */
  fallbackToNuvelo: boolean;
  /** Called for every call to a model. */
  onUsage(usage: AiUsageRecord): void;
}

export type RoutedCompletion = AiCompletion & { provider: AiProviderId };
export type RouteDescription = Pick<AiStatusView, "provider" | "model" | "reason">;

/** Chooses the provider for each request. */
export class AiRouter {
  /** Local AI or the user's own service. It gets our prompt; the gateway writes its own. */
  private readonly directProvider: AiProvider | null = null;
  private readonly buildError: AiError | null = null;
  private unhealthyUntil = 0;

  constructor(private readonly options: RouterOptions) {
    try {
      this.directProvider =
        options.local ?? (options.ownKeyConfig ? createProvider(options.ownKeyConfig) : null);
    } catch (error) {
      this.buildError = asAiError(error, "invalid");
    }
  }

  get gateway(): NuveloGateway | undefined {
    return this.options.gateway;
  }

  private get healthyProvider(): AiProvider | null {
    return Date.now() >= this.unhealthyUntil ? this.directProvider : null;
  }

  /** The provider that would answer now, or the reason why none would. */
  describe(): RouteDescription {
    const { gateway, fallbackToNuvelo } = this.options;
    const { healthyProvider, directProvider, buildError } = this;
    if (healthyProvider) return { provider: healthyProvider.id, model: healthyProvider.model, reason: null };
    if (directProvider && !fallbackToNuvelo) {
      return { provider: directProvider.id, model: directProvider.model, reason: "byok-unhealthy" };
    }
    const nobody = { provider: null, model: null, reason: buildError?.message ?? "no-provider" };
    if (!gateway || (buildError && !fallbackToNuvelo)) return nobody;
    return { provider: gateway.id, model: gateway.model, reason: null };
  }

  private choose(): AiProvider | NuveloGateway {
    const { gateway, fallbackToNuvelo } = this.options;
    if (this.healthyProvider) return this.healthyProvider;
    if (this.directProvider && !fallbackToNuvelo) {
      throw codedAiError(
        "unavailable",
        "byok-unavailable",
        "Your AI provider is temporarily unavailable; try again in a minute or check your key on the AI page.",
      );
    }
    if (this.buildError && !fallbackToNuvelo) throw this.buildError;
    if (!gateway) throw gatewayUnavailableError();
    return gateway;
  }

  async run(call: AiCall): Promise<RoutedCompletion> {
    call.signal?.throwIfAborted();
    const provider = this.choose();
    const startedAt = Date.now();
    try {
      const completion =
        "completeFeature" in provider ? await provider.completeFeature(call) : await complete(provider, call);
      this.recordUsage(call.feature, provider.id, startedAt, completion);
      return { ...completion, text: sanitizeOutput(completion.text), provider: provider.id };
    } catch (caught) {
      // A cancelled call doesn't count as a failure of the provider.
      call.signal?.throwIfAborted();
      const error = asAiError(caught);
      this.recordUsage(call.feature, provider.id, startedAt, { model: provider.model, error });
      if (provider !== this.directProvider) throw error;
      this.markFailure(error);
      // The user's own provider is skipped for now, so this call goes to the gateway.
      if (!this.healthyProvider && this.options.gateway && this.options.fallbackToNuvelo && error.retryable) {
        return this.run(call);
      }
      throw error;
    }
  }

  /** Vectors from local AI or the user's own service, or null if it can't make any. The gateway is never asked. */
  async embed(texts: string[], purpose?: EmbedPurpose): Promise<AiEmbedding | null> {
    const provider = this.healthyProvider;
    if (!provider?.embed || !provider.capabilities().embed) return null;
    const startedAt = Date.now();
    try {
      const embedding = await provider.embed(texts, purpose);
      this.recordUsage("askInbox", provider.id, startedAt, embedding);
      return embedding;
    } catch (caught) {
      const error = asAiError(caught);
      this.markFailure(error);
      this.recordUsage("askInbox", provider.id, startedAt, { model: "embed", error });
      if (this.options.fallbackToNuvelo) return null;
      throw error;
    }
  }

  /** Call this after a successful test, so that the provider is used again at once. */
  resetHealth(): void {
    this.unhealthyUntil = 0;
  }

  /** An error specific to one request says nothing about the next. Local providers are always tried. */
  private markFailure({ kind }: AiError): void {
    if (this.options.local || !["auth", "quota", "unavailable", "network"].includes(kind)) return;
    this.unhealthyUntil = Date.now() + UNHEALTHY_MS;
  }

  private recordUsage(
    feature: string,
    provider: AiProviderId,
    startedAt: number,
    { model, usage, error }: { model: string; usage?: AiCompletion["usage"]; error?: AiError },
  ): void {
    this.options.onUsage({
      feature,
      provider,
      model,
      tokensIn: usage?.inputTokens ?? 0,
      tokensOut: usage?.outputTokens ?? 0,
      latencyMs: Date.now() - startedAt,
      ok: !error,
      error: error?.kind ?? null,
    });
  }
}

async function complete(provider: AiProvider, call: AiCall): Promise<AiCompletion> {
  // Local AI chooses its model by the task, and the context size depends on the model.
  const { feature, task = feature, signal } = call;
  const contextTokens = await provider.contextTokens?.(task);
  for (let room = contextTokens; ; room = room && Math.floor(room / 2)) {
    const { mayBeCutOff, isInputTruncated, ...prompt } = buildPrompt(call, room);
    const request = { ...prompt, tier: call.tier ?? prompt.tier, task, contextTokens, signal };
    try {
      const completion = await provider.complete(request);
      if (completion.isCutOff && !mayBeCutOff) {
        throw new AiError("invalid", "The AI's answer was too long and was cut off. Try it with less text.");
      }
      return { ...completion, isInputTruncated };
    } catch (error) {
      // Text in a language that the model hardly knows takes more tokens than estimated, and some models think.
      const canShrink = error instanceof TooLongError && room !== undefined && room > CONTEXT_TOKENS_MIN;
      if (!canShrink) throw error;
    }
  }
}

const asAiError = (error: unknown, kind: AiError["kind"] = "unavailable"): AiError =>
  error instanceof AiError
    ? error
    : new AiError(kind, error instanceof Error ? error.message : String(error));
