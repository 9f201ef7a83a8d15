import { withoutTrailingSlashes } from "../../../common/hosts";
import type { EmbedSourceKind } from "../../../common/records/ai";
import type { AiContext } from "../aiContext";
import { AiError } from "../aiError";
import { isLoopbackUrl } from "../loopbackUrl";
import type { AiEmbedding, EmbedPurpose } from "../provider";
import { providerInfo } from "../providers/catalog";

export interface EmbedSource {
  kind: EmbedSourceKind;
  /** Identifies the outside service that receives the texts; null when they stay on this computer. */
  outsideService: string | null;
  /** Null if the source turns out not to support embeddings. */
  embed(texts: string[], purpose: EmbedPurpose): Promise<AiEmbedding | null>;
}

/**
 * Chooses the embedding source: this computer if possible, and never the maker's gateway. A source keeps its
 * provider when the settings change, so that work in progress can't reach a different one.
 */
export function embedSource({ local, preferences, currentRouter }: AiContext): EmbedSource | null {
  const embedder = local?.embedder();
  if (embedder) return { kind: "this-pc", outsideService: null, embed: embedder };
  const ownKey = currentRouter.ownKeyConfig();
  if (ownKey) {
    // Not every service makes vectors.
    if (!ownKey.embedModel && !providerInfo(ownKey.provider).embedModel) return null;
    const router = currentRouter.get();
    const { baseUrl = "", provider } = ownKey;
    const outsideService = isLoopbackUrl(baseUrl) ? null : withoutTrailingSlashes(baseUrl || provider);
    return { kind: "byok", outsideService, embed: (texts, purpose) => router.embed(texts, purpose) };
  }
  const { engine, ollamaUrl, ollamaEmbedModel } = preferences.local;
  if (preferences.mode !== "local" || engine !== "ollama" || !ollamaEmbedModel) return null;
  const ollama = local?.provider();
  const embed: EmbedSource["embed"] = async (texts, purpose) =>
    (await ollama?.embed?.(texts, purpose)) ?? null;
  // Ollama on another computer is an outside service like any other.
  return isLoopbackUrl(ollamaUrl)
    ? { kind: "ollama", outsideService: null, embed }
    : { kind: "byok", outsideService: withoutTrailingSlashes(ollamaUrl), embed };
}

/**
 * Embeds documents: one vector per text, in order, or null where there is none. One refused text must not
 * keep the others out of the index.
 */
export async function embedDocuments(
  source: EmbedSource,
  texts: string[],
): Promise<{ vectors: (number[] | null)[]; model: string } | null> {
  try {
    const answer = await source.embed(texts, "document");
    return (
      answer && {
        vectors: texts.map((_, i) => (answer.vectors[i]?.length ? answer.vectors[i] : null)),
        model: answer.model,
      }
    );
  } catch (error) {
    const isAboutText = error instanceof AiError && (error.kind === "invalid" || error.kind === "content");
    if (!isAboutText || texts.length === 1) throw error;
    return embedOneByOne(source, texts, error);
  }
}

async function embedOneByOne(source: EmbedSource, texts: string[], refusal: AiError) {
  const answers = [];
  for (const text of texts) answers.push(await embedDocuments(source, [text]).catch(() => null));
  const model = answers.find((answer) => answer?.vectors[0])?.model;
  // If every text was refused, the texts are not the cause.
  if (model === undefined) throw refusal;
  return { vectors: answers.map((answer) => answer?.vectors[0] ?? null), model };
}
