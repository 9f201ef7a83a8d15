/** The AI errors that the window has texts for. */
const AI_ERROR_CODES = [
  "nuvelo-unavailable",
  // This user's daily limit, then the daily limit that all users share.
  "nuvelo-limit",
  "nuvelo-limit-service",
  "nuvelo-limit-month",
  "nuvelo-busy",
  "nuvelo-too-large",
  "local-no-model",
  "local-failed",
  "ollama-unavailable",
  "byok-auth",
  "byok-unavailable",
  "no-provider",
  "index-off",
  "superseded",
] as const;
export type AiErrorCode = (typeof AI_ERROR_CODES)[number];

const CODE = new RegExp(`\\[(${AI_ERROR_CODES.join("|")})\\]\\s*`);

/** An error message that begins with its code, for `parseAiCode` to find. */
export const codedMessage = (code: AiErrorCode, text: string) => `[${code}] ${text}`;

/** The bridge may have added a prefix before the code. Without a code, `text` is the whole message. */
export function parseAiCode(message: string): { code: AiErrorCode | null; text: string } {
  const match = CODE.exec(message);
  if (!match) return { code: null, text: message };
  return { code: match[1] as AiErrorCode, text: message.slice(match.index + match[0].length) };
}
