import { z } from "zod";
import type { AiCompletion, AiProvider, AiRequest } from "../provider";
import {
  declinedError,
  MODEL_LIST_OPTIONS,
  maxAnswerTokens,
  type ProviderConfig,
  resolveService,
  withJsonInstruction,
} from "./config";
import { callService, lenientOptional } from "./transport";

const API_VERSION = "2023-06-01";

/** Models that think before they answer, with an adjustable effort. */
const TAKES_EFFORT = /^claude-[a-z]+-(?:4-[6-9]|[5-9]|\d\d)(?!\d)/;
/** Thinking tokens count towards the output limit. */
const THINKING_TOKENS = 8000;

const Answer = z.object({
  model: lenientOptional(z.string()),
  stop_reason: lenientOptional(z.string()),
  content: z.array(z.object({ type: z.string(), text: lenientOptional(z.string()) })).default([]),
  usage: lenientOptional(z.object({ input_tokens: z.number(), output_tokens: z.number() })),
});
const Models = z.object({ data: z.array(z.object({ id: z.string() })) });

export class AnthropicProvider implements AiProvider {
  readonly id = "anthropic";
  readonly model: string;
  private readonly service;

  constructor(config: ProviderConfig) {
    this.service = resolveService(config, (key) => ({ "x-api-key": key, "anthropic-version": API_VERSION }));
    this.model = this.service.model;
  }

  capabilities = () => ({ embed: false });

  async complete(request: AiRequest): Promise<AiCompletion> {
    const model = this.service.modelFor(request);
    const system = request.json ? withJsonInstruction(request.system) : request.system;
    const thinks = TAKES_EFFORT.test(model);
    const body = {
      model,
      max_tokens: maxAnswerTokens(request) + (thinks ? THINKING_TOKENS : 0),
      messages: [{ role: "user", content: request.question }],
      stream: false,
      ...(system && { system }),
      ...(thinks && { output_config: { effort: request.tier === "cheap" ? "low" : "medium" } }),
    };
    const { timeoutMs } = this.service;
    const answer = await callService(this.service, "/v1/messages", Answer, { body, timeoutMs });
    if (answer.stop_reason === "refusal") throw declinedError();
    return {
      text: answer.content.map(({ type, text }) => (type === "text" && text) || "").join(""),
      model: answer.model ?? model,
      usage: {
        inputTokens: answer.usage?.input_tokens ?? 0,
        outputTokens: answer.usage?.output_tokens ?? 0,
      },
      isCutOff: answer.stop_reason === "max_tokens",
    };
  }

  async listModels(): Promise<string[]> {
    const { data } = await callService(this.service, "/v1/models?limit=100", Models, MODEL_LIST_OPTIONS);
    return data.map(({ id }) => id).filter((id) => id.startsWith("claude"));
  }
}
