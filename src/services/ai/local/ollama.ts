import { z } from "zod";
import { withoutTrailingSlashes } from "../../../common/hosts";
import type { OllamaStatus } from "../../../common/records/localAi";
import { callService, lenientOptional } from "../providers/transport";

/** Reads the status of an Ollama server. */

const LIMITS = { timeoutMs: 1500, retries: 0 };
/** Ollama's default context size. */
const DEFAULT_CONTEXT_TOKENS = 4096;

const Name = lenientOptional(z.string());
const Tags = z.object({ models: lenientOptional(z.array(z.object({ name: Name, model: Name }))) });
const Version = z.object({ version: Name });
const Loaded = z.object({ name: Name, context_length: lenientOptional(z.number().positive()) });
const Running = z.object({ models: lenientOptional(z.array(Loaded)) });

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

/** How many tokens a question and its answer may have together. It is known once the model is in memory. */
export async function fetchOllamaContextTokens(address: string, model: string): Promise<number> {
  const running = await ask(address, "/api/ps", Running);
  const loaded = running?.models?.find(({ name }) => name === model || name === `${model}:latest`);
  return loaded?.context_length ?? DEFAULT_CONTEXT_TOKENS;
}
