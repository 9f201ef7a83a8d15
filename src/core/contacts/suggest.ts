import { DAY_MS } from "../../common/time";
import { num, type Row, str } from "../store/rows";

/** Scores how well a person matches the text typed into an address field. */

const NOT_WORD = /[^\p{L}\p{N}\p{M}]+/u;
const WORDS_MAX = 6;
/** The score of a name that has all the typed words, or a higher one. */
export const NAME_SCORE_MIN = 24;

const wordsOf = (folded: string) => folded.split(NOT_WORD).filter((word) => word);
export const searchWords = (folded: string): string[] => wordsOf(folded).slice(0, WORDS_MAX);

export function matchScore(q: string, tokens: readonly string[], foldedName: string, email: string): number {
  // "Ann Schmid" isn't Ann Schmidt, however often the user writes to her. A single letter can also begin a name.
  const isWholeWord = (word: string) => word.length > 1 && wordsOf(foldedName).includes(word);
  if (tokens.length > 1 && tokens.every(isWholeWord)) return 400;
  if (email.startsWith(q)) return 40;
  if (foldedName.startsWith(q)) return 38;
  const words = wordsOf(foldedName);
  const first = tokens[0] ?? "";
  if (tokens.every((token) => words.some((word) => word.startsWith(token)))) {
    return words[0]?.startsWith(first) ? 30 : NAME_SCORE_MIN;
  }
  const local = email.split("@", 1)[0] ?? "";
  return local.split(/[^a-z0-9\p{L}]+/u).some((piece) => piece.startsWith(first)) ? 18 : 6;
}

/** For those who share a recipient's address: they come before anybody but a person whose whole name was typed. */
export const SAME_ADDRESS_SCORE = 200;

/** `sent_weight` grows with each letter to the person. `replied` is set once the user has answered one of theirs. */
export function usageScore(row: Row): number {
  const isInAddressBook = str(row.book_sources) !== "";
  // Impostors and addresses that their owners have given up come after everybody else.
  if (num(row.sent_weight) < 0 && !isInAddressBook) return -1000;
  const frequency = Math.min(36, 9 * Math.log2(1 + Math.max(0, num(row.sent_weight))));
  const sentAt = Date.parse(str(row.last_sent_at));
  const recency = Number.isNaN(sentAt) ? 0 : 18 * Math.exp(-Math.max(0, Date.now() - sentAt) / (45 * DAY_MS));
  return frequency + recency + (row.replied ? 8 : 0) + (isInAddressBook ? 14 : 0) + (row.has_photo ? 1 : 0);
}
