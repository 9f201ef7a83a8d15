import { estimateTokens } from "../tokens";

const CLOUD_INPUT_TOKENS = 5000;
const ATTEMPTS_MAX = 4;
/** Names, subjects and other short texts stay whole. */
const SHORT = 200;

/**
 * Shortens the long texts of a feature's input until the total is roughly within the limit of the maker's gateway.
 * Services with the user's own key don't use this.
 */
export function trimForCloud<T>(input: T): T {
  let trimmed = input;
  for (let attempt = 0; attempt < ATTEMPTS_MAX; attempt++) {
    const tokens = estimateTokens(JSON.stringify(trimmed));
    if (tokens <= CLOUD_INPUT_TOKENS) break;
    trimmed = shrink(trimmed, (CLOUD_INPUT_TOKENS / tokens) * 0.9) as T;
  }
  return trimmed;
}

function shrink(value: unknown, ratio: number): unknown {
  if (typeof value === "string") {
    if (value.length <= SHORT) return value;
    return `${value.slice(0, Math.max(SHORT, Math.floor(value.length * ratio)))}…`;
  }
  if (Array.isArray(value)) return value.map((entry) => shrink(entry, ratio));
  if (value === null || typeof value !== "object") return value;
  return Object.fromEntries(Object.entries(value).map(([name, entry]) => [name, shrink(entry, ratio)]));
}
