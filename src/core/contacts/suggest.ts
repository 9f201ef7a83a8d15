import { DAY_MS } from "../../common/time";

/** Scores how well a person matches the text typed into an address field. */

const NOT_WORD = /[^\p{L}\p{N}\p{M}]+/u;
const WORDS_MAX = 6;

export function searchWords(folded: string): string[] {
  return folded
    .split(NOT_WORD)
    .filter((word) => word)
    .slice(0, WORDS_MAX);
}

export function matchScore(q: string, tokens: readonly string[], foldedName: string, email: string): number {
  if (email.startsWith(q)) return 40;
  if (foldedName.startsWith(q)) return 38;
  const first = tokens[0] ?? "";
  const words = foldedName.split(NOT_WORD).filter((word) => word);
  if (tokens.every((token) => words.some((word) => word.startsWith(token)))) {
    return words[0]?.startsWith(first) ? 30 : 24;
  }
  const local = email.split("@", 1)[0] ?? "";
  return local.split(/[^a-z0-9\p{L}]+/u).some((piece) => piece.startsWith(first)) ? 18 : 6;
}

interface Usage {
  /** Grows with each letter that the user sends to the person. */
  sentWeight: number;
  /** The user has answered mail from the person. */
  replied: boolean;
  lastSentAt: string | null;
  inAddressBook: boolean;
  hasPhoto: boolean;
}

export function usageScore(usage: Usage, now: number): number {
  const frequency = Math.min(36, 9 * Math.log2(1 + usage.sentWeight));
  const sentAt = Date.parse(usage.lastSentAt ?? "");
  const recency = Number.isNaN(sentAt) ? 0 : 18 * Math.exp(-Math.max(0, now - sentAt) / (45 * DAY_MS));
  return (
    frequency + recency + (usage.replied ? 8 : 0) + (usage.inAddressBook ? 14 : 0) + (usage.hasPhoto ? 1 : 0)
  );
}
