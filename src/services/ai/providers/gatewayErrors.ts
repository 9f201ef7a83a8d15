import { tryParseJson } from "../../../core/readResponse";
import { AiError, codedAiError } from "../aiError";
import { kindForStatus } from "./transport";

const NAME = "Kestro Vandu AI";
/** Statuses returned when something other than the service answers at its address. */
const MISSING_STATUSES = [404, 501, 502, 503, 521, 522, 523];
const ALTERNATIVES = "use On this PC or your own key.";

interface GatewayRefusal {
  code: string;
  text: string;
  /** "service" for a limit that all users share. */
  scope: unknown;
  retryAfterMs: number | undefined;
}

export const gatewayUnavailableError = (status?: number): AiError =>
  codedAiError(
    "unavailable",
    "nuvelo-unavailable",
    "Kestro Vandu Cloud isn't available yet. Use On this PC or your own key.",
    { status },
  );

export const inputTooLargeError = (status?: number): AiError =>
  codedAiError(
    "invalid",
    "nuvelo-too-large",
    `This is too long for Kestro Vandu Cloud. Try a shorter selection, or ${ALTERNATIVES}`,
    { status },
  );

export const isGatewayMissing = (status: number, text: string): boolean =>
  /not[_\s-]?configured|no (?:upstream|provider|model) configured/i.test(text) ||
  MISSING_STATUSES.includes(status);

/** Reads the reason from an error response, whether that is the service's JSON or a web page. */
export function readRefusal(body: string): GatewayRefusal {
  const json = tryParseJson(body);
  const record = asRecord(json);
  const inner = asRecord(record.error);
  const text = json === undefined ? plainText(body) : [record.error, inner.message].find(isText);
  const wait = [record.retryAfter, inner.retryAfter].find((seconds) => typeof seconds === "number");
  return {
    code: [record.code, inner.code].find(isText) ?? "",
    text: text ?? "",
    scope: record.scope,
    retryAfterMs: wait === undefined ? undefined : wait * 1000,
  };
}

export function gatewayError(status: number, { code, text, scope, retryAfterMs }: GatewayRefusal): AiError {
  const details = { status, retryAfterMs };
  switch (code) {
    case "not_configured":
    case "upstream_auth":
      return gatewayUnavailableError(status);
    case "daily_limit":
      return scope === "service"
        ? codedAiError(
            "entitlement",
            "nuvelo-limit-service",
            `Kestro Vandu Cloud has reached its daily limit, which all users share. Try again tomorrow, or ${ALTERNATIVES}`,
            details,
          )
        : codedAiError(
            "entitlement",
            "nuvelo-limit",
            `You've used today's free Kestro Vandu Cloud requests. Try again tomorrow, or ${ALTERNATIVES}`,
            details,
          );
    case "monthly_limit":
      return codedAiError(
        "entitlement",
        "nuvelo-limit-month",
        "You've used this month's Kestro Vandu Cloud requests. Use On this PC or your own key.",
        details,
      );
    case "rate_limited":
    case "upstream_unavailable":
      return codedAiError(
        "unavailable",
        "nuvelo-busy",
        `Kestro Vandu Cloud is busy right now. Try again in a minute, or ${ALTERNATIVES}`,
        details,
      );
    case "input_too_large":
      return inputTooLargeError(status);
    case "embeddings_unavailable":
      return new AiError("invalid", `${NAME}: embeddings not available`, { status });
    case "content_refused":
      return new AiError("content", `${NAME} declined this request${text && `: ${text}`}`, { status });
  }
  if (status === 429 && /quota/i.test(text)) return new AiError("entitlement", `${NAME}: ${text}`, details);
  if (isGatewayMissing(status, `${code} ${text}`)) return gatewayUnavailableError(status);
  const reason = `${status} ${text || code || "error"}`.replace(/\s+/g, " ").trim();
  return new AiError(kindForStatus(status), `${NAME}: ${reason}`, details);
}

const isText = (value: unknown): value is string => typeof value === "string" && value !== "";

const asRecord = (value: unknown): Record<string, unknown> =>
  value !== null && typeof value === "object" ? (value as Record<string, unknown>) : {};

/** The text of a page that isn't JSON; without its tags it may still be informative. */
const plainText = (page: string) =>
  page
    .slice(0, 20_000)
    .replace(/<[^<>]*>/g, " ")
    .replace(/\s+/g, " ")
    .trim()
    .slice(0, 200);
