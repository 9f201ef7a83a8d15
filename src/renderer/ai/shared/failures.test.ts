import { expect, test } from "vitest";
import { ENGLISH } from "../../../common/i18n/english";
import { translate } from "../../../common/i18n/translate";
import { aiErrorInfo } from "./failures";

const say = (error: unknown) => aiErrorInfo(error, (key, ...values) => translate("en", key, ...values));
const failed = (text: string, name = "AiError") =>
  new Error(`Error invoking remote method 'ai:draft': ${name}: ${text}`);

const AUTH = "The AI provider rejected the API key. Check it on the AI page.";
const NETWORK = "Could not reach the AI provider. Check your connection and try again.";
const LOCAL = "The AI engine on this PC couldn't run. Try again, or pick another option.";
const OFF = "AI is turned off (see the AI page).";

test.each<[string | Error, string, boolean]>([
  [failed("[byok-auth] x"), AUTH, true],
  ["It stopped: [local-failed] out of\nmemory", LOCAL, true],
  [failed("[ollama-unavailable] Ollama isn't answering at x."), ENGLISH["ai.err.ollama"], true],
  [failed("[ollama-unavailable] Pick an Ollama model on the AI page."), ENGLISH["ai.err.ollamaModel"], true],
  [failed("[nuvelo-too-large] x"), ENGLISH["ai.err.nuveloTooLarge"], false],
  ["[something] else", "[something] else", false],
  [failed("x", "TypeError"), "Error invoking remote method 'ai:draft': TypeError: x", false],
  ["AI features are turned off on the AI page.", OFF, false],
  ["This AI feature (summary) is turned off on the AI page.", OFF, false],
  ["AI is off for a@b.example (AI page → AI features and accounts).", OFF, false],
  ["Gemini: 400 — API key not valid. Please pass a valid API key.", AUTH, true],
  ["Gemini API key is not valid.", AUTH, true],
  ["openai: 503 — try later", NETWORK, true],
  ["AI endpoint: 500 — model requires more memory", "AI endpoint: 500 — model requires more memory", false],
  ["openai: 401 — temporarily unavailable", AUTH, true],
  [
    "The request was blocked by the provider's content filter.",
    "The AI provider declined this request.",
    false,
  ],
  ["The model did not return valid JSON.", "The AI answer could not be read. Try again.", false],
  ["This text is too long for the AI. Select less of it.", ENGLISH["ai.err.tooLong"], false],
  ["", "AI request failed.", false],
  ["no-provider yet", "no-provider yet", true],
])("%s", (error, message, isFixableOnAiPage) => expect(say(error)).toEqual({ message, isFixableOnAiPage }));
