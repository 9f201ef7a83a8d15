import { type AiErrorCode, parseAiCode } from "../../../common/aiErrors";
import type { MessageKey } from "../../../common/i18n/english";
import { failureText } from "../../../common/i18n/failureText";
import type { Translate } from "../../i18n/useT";

/** One failed request, as a screen shows it. */
export interface AiFailureInfo {
  message: string;
  /** The user can fix the cause on the AI page. */
  isFixableOnAiPage: boolean;
}

const TEXT_BY_CODE: Record<AiErrorCode, MessageKey> = {
  "nuvelo-unavailable": "ai.err.nuveloUnavailable",
  "nuvelo-limit": "ai.err.nuveloLimit",
  "nuvelo-limit-service": "ai.err.nuveloLimitService",
  "nuvelo-limit-month": "ai.err.nuveloLimitMonth",
  "nuvelo-busy": "ai.err.nuveloBusy",
  "nuvelo-too-large": "ai.err.nuveloTooLarge",
  "local-no-model": "ai.err.localNoModel",
  "local-failed": "ai.err.localFailed",
  "ollama-unavailable": "ai.err.ollama",
  "byok-auth": "ai.err.auth",
  "byok-unavailable": "ai.err.network",
  "no-provider": "ai.err.noProvider",
  "index-off": "ai.err.indexOff",
  // Only requests that the user didn't make are superseded, and the window never shows their failures.
  superseded: "ai.err.unknown",
};

/** Recognises failures without a code by their English text. The first match wins. */
const TEXT_BY_WORDING: [RegExp, MessageKey][] = [
  [/turned off on the AI page|AI is off for/, "ai.err.disabled"],
  [
    /API key (is missing|(is )?not valid|expired)|: 401|: 403|invalid x-api-key|Incorrect API key/i,
    "ai.err.auth",
  ],
  [/declined|content filter|blocked/i, "ai.err.content"],
  // With a 500, services say what is wrong, such as too little memory.
  [/not reachable|did not answer|Network error|temporarily unavailable|: 5(?!00)\d\d/i, "ai.err.network"],
  [/valid JSON|Empty summary|No replies|gave no answer/i, "ai.err.badOutput"],
  [/too long (for the AI|for this model|and was cut off)/, "ai.err.tooLong"],
  [/^Not enough sent mail/, "ai.err.tooLittleSent"],
  [/^Your sent mail could not be downloaded/, "ai.err.sentNotDownloaded"],
];

const BRIDGE_PREFIX = /^Error invoking remote method '[^']*': (?:Ai)?Error: /;

/** Describes a failed AI request in one sentence, in the user's language. */
export function aiErrorInfo(error: unknown, t: Translate): AiFailureInfo {
  const errorText = (error instanceof Error ? error.message : String(error)).replace(BRIDGE_PREFIX, "");
  const { code, text } = parseAiCode(errorText);
  // These errors have the same code as an unreachable Ollama, although it is running.
  if (/^Pick an Ollama model|^Ollama doesn't have the model/.test(text)) {
    return { message: t("ai.err.ollamaModel"), isFixableOnAiPage: true };
  }
  if (code) return { message: t(TEXT_BY_CODE[code]), isFixableOnAiPage: code !== "nuvelo-too-large" };
  const key = TEXT_BY_WORDING.find(([words]) => words.test(text))?.[1];
  return {
    message: key ? t(key) : failureText(t, error) || text || t("ai.err.unknown"),
    isFixableOnAiPage:
      key === "ai.err.auth" || key === "ai.err.network" || /no-provider|API key is missing/i.test(text),
  };
}
