import { AiError } from "../aiError";
import type { AiProvider } from "../provider";
import { AnthropicProvider } from "./anthropic";
import type { ProviderConfig } from "./config";
import { GeminiProvider } from "./gemini";
import { OpenAiProvider } from "./openAi";

/** Creates the provider for the user's own key. Throws when a required key is missing. */
export function createProvider(config: ProviderConfig): AiProvider {
  switch (config.provider) {
    case "anthropic":
      return new AnthropicProvider(config);
    case "openai":
    case "custom":
      return new OpenAiProvider(config);
    case "gemini":
      return new GeminiProvider(config);
    default:
      throw new AiError("invalid", `Unknown AI provider ${config.provider satisfies never}`);
  }
}
