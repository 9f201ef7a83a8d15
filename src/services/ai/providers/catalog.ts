import type { ProviderCatalogEntry } from "../../../common/records/ai";
import type { AiKeySettings } from "../../../common/records/settings";

/**
 * The services that take the user's own key, as of December 2026. Their models change every few months: the lists
 * here are what is offered before the service itself has been asked.
 */
export const PROVIDERS: readonly ProviderCatalogEntry[] = [
  {
    id: "anthropic",
    name: "Anthropic (Claude)",
    keyHint: "sk-ant-…",
    keyUrl: "https://platform.claude.com/settings/keys",
    defaultModel: "claude-sonnet-5-6",
    cheapModel: "claude-haiku-5-5",
    embedModel: null,
    models: ["claude-sonnet-5-6", "claude-opus-5-6", "claude-haiku-5-5"],
    needsBaseUrl: false,
    defaultBaseUrl: "https://api.anthropic.com",
  },
  {
    id: "openai",
    name: "OpenAI",
    keyHint: "sk-…",
    keyUrl: "https://platform.openai.com/api-keys",
    defaultModel: "gpt-6.2-sol",
    cheapModel: "gpt-6-luna",
    embedModel: "text-embedding-3-small",
    models: ["gpt-6.2-sol", "gpt-6.2-astra", "gpt-6.1-terra", "gpt-6-luna"],
    needsBaseUrl: false,
    defaultBaseUrl: "https://api.openai.com/v1",
  },
  {
    id: "gemini",
    name: "Google Gemini",
    keyHint: "AIza…",
    keyUrl: "https://aistudio.google.com/apikey",
    defaultModel: "gemini-3.8-flash",
    cheapModel: "gemini-3.5-flash-lite",
    embedModel: "gemini-embedding-2",
    models: ["gemini-3.8-flash", "gemini-4-argon", "gemini-3.5-flash-lite"],
    needsBaseUrl: false,
    defaultBaseUrl: "https://generativelanguage.googleapis.com",
  },
  {
    id: "custom",
    name: "OpenAI-compatible endpoint (Groq, OpenRouter, Ollama, LM Studio…)",
    keyHint: "",
    keyUrl: "",
    defaultModel: "openai/gpt-oss-120b",
    cheapModel: "",
    embedModel: null,
    models: [],
    needsBaseUrl: true,
    defaultBaseUrl: "http://127.0.0.1:11434/v1",
  },
];

export function providerInfo(id: AiKeySettings["provider"]): ProviderCatalogEntry {
  const entry = PROVIDERS.find((provider) => provider.id === id);
  if (!entry) throw new Error("Unknown provider");
  return entry;
}
