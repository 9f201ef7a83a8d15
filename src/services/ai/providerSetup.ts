import type { AiProviderId, AiTestResult } from "../../common/records/ai";
import type { AiKeySettings } from "../../common/records/settings";
import type { AiContext } from "./aiContext";
import { AiError } from "./aiError";
import { aiKeyRef } from "./currentRouter";
import type { AiRequest } from "./provider";
import { providerInfo } from "./providers/catalog";
import { createProvider } from "./providers/createProvider";
import { gatewayHealth } from "./providers/gateway";
import { gatewayUnavailableError } from "./providers/gatewayErrors";

/** Stores the user's own keys, and tests whether the chosen provider works. */

type KeyProvider = AiKeySettings["provider"];

/** An empty key counts as no key. */
export function setKey(
  { engineContext, currentRouter }: AiContext,
  provider: KeyProvider,
  key: string,
): void {
  const { id } = providerInfo(provider);
  if (key.trim()) engineContext.secrets.set(aiKeyRef(id), key.trim());
  else engineContext.secrets.delete(aiKeyRef(id));
  currentRouter.invalidate();
}

/** The service's current models, or the known ones if it can't be asked. A refused key is an error. */
export async function listModels(ai: AiContext, id: KeyProvider, baseUrl?: string): Promise<string[]> {
  const { models, defaultBaseUrl } = providerInfo(id);
  const apiKey = ai.engineContext.secrets.get(aiKeyRef(id)) ?? undefined;
  try {
    const provider = createProvider({
      provider: id,
      apiKey,
      baseUrl: id === "custom" ? baseUrl || defaultBaseUrl : undefined,
    });
    return [...new Set([...models, ...((await provider.listModels?.()) ?? [])])];
  } catch (error) {
    if (error instanceof AiError && error.kind === "auth") throw error;
    return [...models];
  }
}

const PING: AiRequest = {
  system: "Reply with the single word OK.",
  question: "ping",
  json: false,
  tier: "cheap",
  task: "test",
};

/** Never rejects: a failure is returned as the result. */
export async function testConnection(ai: AiContext): Promise<AiTestResult> {
  ai.currentRouter.automaticSummaries.cancelAll();
  const startedAt = Date.now();
  const latencyMs = () => Date.now() - startedAt;
  try {
    const { provider, model } = await pingProvider(ai, latencyMs);
    return { ok: true, error: null, provider, model, latencyMs: latencyMs() };
  } catch (error) {
    return {
      ok: false,
      error: (error as Error).message,
      provider: null,
      model: null,
      latencyMs: latencyMs(),
    };
  }
}

async function pingProvider(
  ai: AiContext,
  latencyMs: () => number,
): Promise<{ provider: AiProviderId; model: string }> {
  const { mode, gatewayUrl } = ai.preferences;
  if (mode === "local" && ai.local) {
    const { model, usage } = await ai.local.provider().complete({ ...PING, maxTokens: 8 });
    ai.recordUsage({
      feature: "test",
      provider: "local",
      model,
      tokensIn: usage.inputTokens,
      tokensOut: usage.outputTokens,
      latencyMs: latencyMs(),
      ok: true,
    });
    return { provider: "local", model };
  }
  if (mode === "byok") {
    const config = ai.currentRouter.ownKeyConfig();
    if (!config) throw new AiError("invalid", "No provider configured");
    const provider = createProvider(config);
    const { model } = await provider.complete({ ...PING, maxTokens: 20 });
    ai.currentRouter.get().resetHealth();
    return { provider: provider.id, model };
  }
  await ai.currentRouter.gatewayToken.ensure();
  // While AI is off there is no registration, but the service's health can still be checked.
  const { gateway } = ai.currentRouter.get();
  const { reachable, configured } = await gatewayHealth(gatewayUrl);
  if (!reachable || !configured || (!gateway && ai.preferences.enabled)) throw gatewayUnavailableError();
  return { provider: "nuvelo", model: gateway?.model ?? "nuvelo-default" };
}
