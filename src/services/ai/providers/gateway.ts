import { setTimeout as sleep } from "node:timers/promises";
import { z } from "zod";
import { withoutTrailingSlashes } from "../../../common/hosts";
import type { CloudStatus } from "../../../common/records/localAi";
import { readJson, readText, tryParseJson } from "../../../core/readResponse";
import type { AiCall } from "../prompts/features";
import type { AiCompletion } from "../provider";
import {
  gatewayError,
  gatewayUnavailableError,
  inputTooLargeError,
  isGatewayMissing,
  readRefusal,
} from "./gatewayErrors";
import { errorFromResponse, fetchWithRetry, postJson } from "./transport";
import { trimForCloud } from "./trimForCloud";

const REGISTRATION_OPTIONS = { timeoutMs: 15_000, retries: 1 };
const RESPONSE_TIMEOUT_MS = 90_000;
const HEALTH_OPTIONS = { timeoutMs: 10_000, retries: 0 };
const WAIT_MAX_MS = 3000;
const RETRY_CODES = ["rate_limited", "upstream_unavailable"];

const Token = z.object({ token: z.string().min(1) });
const Answer = z.object({
  text: z.string(),
  model: z.string().optional(),
  usage: z.object({ inputTokens: z.number().default(0), outputTokens: z.number().default(0) }).optional(),
});

/** Registers this installation with the maker's gateway and returns its token. */
export async function registerAiInstall(baseUrl: string, installId: string): Promise<string> {
  const url = `${withoutTrailingSlashes(baseUrl)}/v1/installs`;
  const response = await fetchWithRetry(url, postJson({ installId }), REGISTRATION_OPTIONS).catch(() => {
    throw gatewayUnavailableError();
  });
  if (!response.ok) {
    const error = await errorFromResponse(response, "Kestro Vandu AI");
    throw isGatewayMissing(response.status, error.message) ? gatewayUnavailableError(response.status) : error;
  }
  const answer = Token.safeParse(await readJson(response));
  // A web page at the service's address means that the service is unavailable.
  if (!answer.success) throw gatewayUnavailableError(response.status);
  return answer.data.token;
}

/** The maker's gateway. It is told the feature and its input, and writes the prompt itself. */
export class NuveloGateway {
  readonly id = "nuvelo";
  readonly model = "nuvelo-default";

  constructor(
    readonly baseUrl: string,
    private readonly installToken: string,
    private readonly onTokenRefused: () => void = () => {},
  ) {}

  async completeFeature({ feature, input, tier, refuseIfTooLong }: AiCall): Promise<AiCompletion> {
    const trimmed = trimForCloud(input);
    const isInputTruncated = trimmed !== input;
    if (refuseIfTooLong && isInputTruncated) throw inputTooLargeError();
    const response = await this.post("/v1/complete", { feature, input: trimmed, tier });
    const answer = Answer.safeParse(await readJson(response).catch(() => undefined));
    if (!answer.success) throw gatewayUnavailableError(response.status);
    const { text, model = this.model, usage = { inputTokens: 0, outputTokens: 0 } } = answer.data;
    return { text, model, usage, isInputTruncated };
  }

  /**
   * Retries once, but only after failures that may clear in a moment: it never waits for a limit to reset.
   */
  private async post(path: string, body: unknown): Promise<Response> {
    const url = withoutTrailingSlashes(this.baseUrl) + path;
    const request = postJson(body, { authorization: `Bearer ${this.installToken}` });
    for (let isLast = false; ; isLast = true) {
      const response = await fetchWithRetry(url, request, {
        retries: 0,
        timeoutMs: RESPONSE_TIMEOUT_MS,
      }).catch(() => null);
      if (response?.ok) return response;
      if (!response) {
        if (isLast) throw gatewayUnavailableError();
        await sleep(500, undefined, { ref: false });
        continue;
      }
      const { status } = response;
      const text = await readText(response).catch(() => "");
      const refusal = readRefusal(text);
      if (status === 401 && refusal.code !== "upstream_auth") this.onTokenRefused();
      const error = gatewayError(status, refusal);
      const isTransient = refusal.code
        ? RETRY_CODES.includes(refusal.code)
        : status >= 500 && !isGatewayMissing(status, text);
      if (isLast || !isTransient) throw error;
      await sleep(Math.min(error.retryAfterMs ?? 1000, WAIT_MAX_MS), undefined, { ref: false });
    }
  }
}

const Health = z.object({
  configured: z.unknown().optional(),
  ok: z.unknown().optional(),
  upstream: z.unknown().optional(),
  provider: z.string().nullable().catch(null),
  model: z.string().nullable().catch(null),
  cheapModel: z.string().nullable().catch(null),
  dailyCap: z.number().nullable().catch(null),
  /** The models that have reached today's limit, which all users share. */
  limited: z
    .array(
      z.union([
        z.string(),
        z.object({ model: z.string() }).transform(({ model }) => model),
        z.coerce.string(),
      ]),
    )
    .catch([]),
});

const UNREACHABLE: CloudStatus = {
  reachable: false,
  configured: false,
  provider: null,
  model: null,
  cheapModel: null,
  dailyCap: null,
  limited: [],
};

/** The gateway's health. Needs no token and never throws. */
export async function gatewayHealth(baseUrl: string): Promise<CloudStatus> {
  try {
    const response = await fetchWithRetry(
      `${withoutTrailingSlashes(baseUrl)}/healthz`,
      { headers: {} },
      HEALTH_OPTIONS,
    );
    const text = await readText(response);
    const answer = Health.safeParse(tryParseJson(text));
    if (!response.ok || !answer.success) return UNREACHABLE;
    const { configured, ok, upstream, provider, model, cheapModel, dailyCap, limited } = answer.data;
    return {
      reachable: true,
      configured:
        configured === undefined
          ? upstream !== false && ok !== false && !/not[_\s-]?configured/i.test(text)
          : configured === true,
      provider: provider ?? (typeof upstream === "string" ? upstream : null),
      model,
      cheapModel,
      dailyCap,
      limited,
    };
  } catch {
    return UNREACHABLE;
  }
}
