import { z } from "zod";
import { withoutTrailingSlashes } from "../../../common/hosts";
import type { OllamaStatus } from "../../../common/records/localAi";
import { MODEL_LIST_OPTIONS } from "../providers/config";
import { callService, type JsonService, lenientOptional } from "../providers/transport";

/** Reads the status of an Ollama server. */

const LIMITS = { timeoutMs: 1500, retries: 0 };
/** Ollama's default context size. */
export const OLLAMA_CONTEXT_TOKENS = 4096;

const Name = lenientOptional(z.string());
const Tags = z.object({ models: lenientOptional(z.array(z.object({ name: Name, model: Name }))) });
const Version = z.object({ version: Name });
const Loaded = z.object({ name: Name, context_length: lenientOptional(z.number().positive()) });
const Running = z.object({ models: z.array(Loaded) });

const ask = <S extends z.ZodType>(url: string, path: string, schema: S) =>
  callService({ label: "Ollama", baseUrl: url, headers: {} }, path, schema, LIMITS).catch(() => null);

/** Never rejects: a server that doesn't answer counts as not running. */
export async function detectOllama(address: string): Promise<OllamaStatus> {
  const url = withoutTrailingSlashes(address);
  const tags = await ask(url, "/api/tags", Tags);
  if (!tags) return { running: false, url, version: null, models: [] };
  const version = (await ask(url, "/api/version", Version))?.version ?? null;
  return {
    running: true,
    url,
    version,
    models: (tags.models ?? []).flatMap(({ name, model }) => name || model || []),
  };
}

/**
 * How many tokens a question and its answer may have together, which is only known once the model is in memory.
 * Undefined if the service isn't Ollama.
 */
export async function fetchOllamaContextTokens(
  service: JsonService,
  model: string,
): Promise<number | undefined> {
  const running = await callService(service, "/api/ps", Running, MODEL_LIST_OPTIONS).catch((error) => {
    if (error.kind === "network") throw error;
    return null;
  });
  const loaded = running?.models.find(({ name }) => name === model || name === `${model}:latest`);
  return running ? (loaded?.context_length ?? OLLAMA_CONTEXT_TOKENS) : undefined;
}
