import type { AiKeySettings } from "../../../common/records/settings";
import { MINUTE_MS } from "../../../common/time";
import { AiError } from "../aiError";
import type { AiRequest } from "../provider";
import { providerInfo } from "./catalog";

export interface ProviderConfig {
  provider: AiKeySettings["provider"];
  apiKey?: string;
  model?: string;
  baseUrl?: string;
  embedModel?: string;
}

const CHAT_TIMEOUT_MS = 90_000;
/** For the user's own computers. They may write only a few words a second. */
const OWN_SERVER_TIMEOUT_MS = 20 * MINUTE_MS;
export const EMBED_TIMEOUT_MS = 60_000;
export const MODEL_LIST_OPTIONS = { timeoutMs: 20_000, retries: 1 };
const ANSWER_TOKENS = 2048;

/** What all services have: an address, models by tier, and headers with the key where one is needed. */
export function resolveService(
  { provider, apiKey = "", model, baseUrl, embedModel }: ProviderConfig,
  headersFor: (apiKey: string) => Record<string, string>,
) {
  const info = providerInfo(provider);
  const vendor = provider === "gemini" ? "Gemini" : provider === "anthropic" ? "Anthropic" : "OpenAI";
  if (!apiKey && provider !== "custom") throw new AiError("auth", `${vendor} API key is missing.`);
  // A header can't hold other characters, and the error about it would show the key.
  if (!/^[\x21-\x7e]*$/.test(apiKey)) throw new AiError("auth", `${vendor} API key is not valid.`);
  const standard = model || info.defaultModel;
  const address = baseUrl || info.defaultBaseUrl;
  return {
    headers: headersFor(apiKey),
    label: provider === "custom" ? "AI endpoint" : vendor,
    baseUrl: address,
    model: standard,
    embedModel: embedModel || info.embedModel,
    // Services on the internet encrypt their connections.
    timeoutMs: /^http:/i.test(address) ? OWN_SERVER_TIMEOUT_MS : CHAT_TIMEOUT_MS,
    modelFor: ({ tier }: Pick<AiRequest, "tier">) =>
      tier === "cheap" ? info.cheapModel || standard : standard,
  };
}

export const maxAnswerTokens = ({ maxTokens }: AiRequest) => maxTokens ?? ANSWER_TOKENS;

/** For services that have no JSON mode. */
export const withJsonInstruction = (system = "") =>
  `${system}\n\nRespond with a single JSON object and nothing else.`.trim();

export const declinedError = () => new AiError("content", "The model declined this request.");
