import { isAiAllowed } from "../../common/aiAllowed";
import type { AiStatusView } from "../../common/records/ai";
import type { AiRuntimeView, CloudStatus, LastAiRequest } from "../../common/records/localAi";
import type { AiKeySettings } from "../../common/records/settings";
import type { AiContext } from "./aiContext";
import { aiKeyRef } from "./currentRouter";
import { ExpiringCache } from "./expiringCache";
import type { InboxIndex } from "./inboxIndex/inboxIndex";
import type { LocalAiManager } from "./local/localAiManager";
import { PROVIDERS, providerInfo } from "./providers/catalog";
import { gatewayHealth } from "./providers/gateway";

/** The status shown on the AI page. All of it works while AI is off, so that AI can be set up. */

const CLOUD_CACHE_MS = 30_000;

export function aiStatus(ai: AiContext, index: InboxIndex): AiStatusView {
  const settings = ai.store.getSettings();
  const { enabled, mode, gatewayUrl } = settings.ai;
  const keyEntry = ({ id }: { id: AiKeySettings["provider"] }) => [
    id,
    Boolean(ai.engineContext.secrets.get(aiKeyRef(id))),
  ];
  return {
    enabled,
    mode,
    // The provider and model that would answer now, or the reason why none would.
    ...ai.currentRouter.get().describe(),
    gatewayUrl,
    gatewayRegistered: ai.currentRouter.gatewayToken.get() !== null,
    keys: Object.fromEntries(PROVIDERS.map(keyEntry)),
    index: index.status(),
    accounts: Object.fromEntries(
      ai.store.listAccounts().map((account) => [account.id, isAiAllowed(settings, account)]),
    ),
  };
}

export const createHealthCache = () => new ExpiringCache<CloudStatus>(gatewayHealth, CLOUD_CACHE_MS);

export async function aiRuntime(
  ai: AiContext,
  local: LocalAiManager,
  cloud: ExpiringCache<CloudStatus>,
  lastRequest: LastAiRequest | null,
): Promise<AiRuntimeView> {
  const { mode, choiceMade, gatewayUrl } = ai.preferences;
  const [hardware, ollama, cloudStatus] = await Promise.all([
    local.hardware(),
    local.ollama(),
    mode === "nuvelo" ? cloud.get(gatewayUrl) : null,
  ]);
  return {
    mode,
    choiceMade,
    engine: local.engineInfo(),
    modelsDir: local.modelsDir,
    models: local.models(),
    downloads: local.downloads(),
    hardware,
    ollama,
    ...whoAnswers(ai, local),
    lastRequest,
    cloud: cloudStatus,
    // The local model for each task.
    routing: local.routing(),
  };
}

function whoAnswers(
  { preferences, currentRouter }: AiContext,
  local: LocalAiManager,
): Pick<AiRuntimeView, "provider" | "model" | "endpoint"> {
  const { mode, byok, local: settings, gatewayUrl } = preferences;
  if (mode === "byok") {
    const { defaultModel, defaultBaseUrl } = providerInfo(byok.provider);
    const ownAddress = byok.provider === "custom" ? byok.baseUrl : "";
    return {
      provider: byok.provider,
      model: byok.model || defaultModel,
      endpoint: ownAddress || defaultBaseUrl,
    };
  }
  if (mode === "local") {
    // `chatSpec` describes the built-in model that writes texts.
    return settings.engine === "ollama"
      ? { provider: "ollama", model: settings.ollamaModel || null, endpoint: settings.ollamaUrl }
      : { provider: "local", model: local.chatSpec().name, endpoint: "this-pc" };
  }
  const { provider, model } = currentRouter.get().describe();
  return { provider, model, endpoint: gatewayUrl };
}
