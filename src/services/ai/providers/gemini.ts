import { z } from "zod";
import { AiError } from "../aiError";
import type { AiCompletion, AiEmbedding, AiProvider, AiRequest } from "../provider";
import { estimateTokens } from "../tokens";
import {
  EMBED_TIMEOUT_MS,
  MODEL_LIST_OPTIONS,
  maxAnswerTokens,
  type ProviderConfig,
  resolveService,
} from "./config";
import { callService, lenientOptional } from "./transport";

/** All current models think before they answer; thinking can only be reduced, not turned off. */
const THINKING_TOKENS = 8000;

const Answer = z.object({
  modelVersion: lenientOptional(z.string()),
  promptFeedback: z.object({ blockReason: z.string().optional() }).optional(),
  candidates: z
    .array(
      z.object({
        finishReason: z.string().optional(),
        content: z
          .object({
            parts: z
              .array(z.object({ text: z.string().optional(), thought: z.boolean().optional() }))
              .default([]),
          })
          .optional(),
      }),
    )
    .default([]),
  usageMetadata: lenientOptional(
    z.object({
      promptTokenCount: lenientOptional(z.number()),
      candidatesTokenCount: lenientOptional(z.number()),
    }),
  ),
});
const Embeddings = z.object({ embeddings: z.array(z.object({ values: z.array(z.number()).default([]) })) });
const Models = z.object({
  models: z.array(
    z.object({ name: z.string(), supportedGenerationMethods: z.array(z.string()).default([]) }),
  ),
});

const content = (text: string) => ({ parts: [{ text }] });

/** Models before Gemini 3 refuse a thinking level. Those of 2.5 take a budget in tokens; older ones don't think. */
function littleThinking(model: string) {
  if (model.startsWith("gemini-2.5")) return { thinkingBudget: 1024 };
  return /^gemini-[12]\b/.test(model) ? undefined : { thinkingLevel: "low" };
}

export class GeminiProvider implements AiProvider {
  readonly id = "gemini";
  readonly model: string;
  private readonly service;

  constructor(config: ProviderConfig) {
    this.service = resolveService(config, (key) => ({ "x-goog-api-key": key }));
    this.model = this.service.model;
  }

  capabilities = () => ({ embed: true });

  async complete(request: AiRequest): Promise<AiCompletion> {
    const model = this.service.modelFor(request);
    const contents = [{ role: "user", ...content(request.question) }];
    const body = {
      contents,
      generationConfig: {
        maxOutputTokens: maxAnswerTokens(request) + THINKING_TOKENS,
        thinkingConfig: littleThinking(model),
        ...(request.json && { responseMimeType: "application/json" }),
      },
      ...(request.system && { systemInstruction: content(request.system) }),
    };
    const path = `/v1beta/models/${encodeURIComponent(model)}:generateContent`;
    const answer = await callService(this.service, path, Answer, {
      body,
      timeoutMs: this.service.timeoutMs,
    });
    const blocked = answer.promptFeedback?.blockReason;
    if (blocked) throw new AiError("content", `Gemini blocked the request (${blocked}).`);
    const [candidate] = answer.candidates;
    if (candidate?.finishReason === "SAFETY") {
      throw new AiError("content", "Gemini declined this request for safety reasons.");
    }
    const parts = candidate?.content?.parts ?? [];
    const text = parts.map((part) => (part.thought ? "" : (part.text ?? ""))).join("");
    return {
      text,
      model: answer.modelVersion ?? model,
      usage: {
        inputTokens: answer.usageMetadata?.promptTokenCount ?? estimateTokens(JSON.stringify(contents)),
        outputTokens: answer.usageMetadata?.candidatesTokenCount ?? estimateTokens(text),
      },
      isCutOff: candidate?.finishReason === "MAX_TOKENS",
    };
  }

  async embed(texts: string[]): Promise<AiEmbedding> {
    const model = this.service.embedModel!;
    const body = { requests: texts.map((text) => ({ model: `models/${model}`, content: content(text) })) };
    const path = `/v1beta/models/${encodeURIComponent(model)}:batchEmbedContents`;
    const answer = await callService(this.service, path, Embeddings, { body, timeoutMs: EMBED_TIMEOUT_MS });
    const vectors = answer.embeddings.map(({ values }) => values);
    return {
      vectors,
      model,
      usage: { inputTokens: texts.reduce((sum, text) => sum + estimateTokens(text), 0), outputTokens: 0 },
    };
  }

  async listModels(): Promise<string[]> {
    const { models } = await callService(
      this.service,
      "/v1beta/models?pageSize=200",
      Models,
      MODEL_LIST_OPTIONS,
    );
    return models
      .filter(({ supportedGenerationMethods }) => supportedGenerationMethods.includes("generateContent"))
      .map(({ name }) => name.replace(/^models\//, ""))
      .filter((name) => name.startsWith("gemini"))
      .sort();
  }
}
