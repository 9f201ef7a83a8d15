import {
  attributionAt,
  DATE_LINE,
  headerBlockAt,
  isForwardLine,
  isOriginal,
  TO_SUBJECT_LINE,
} from "../../common/quotes/lines";

/** Another message of the conversation, represented by the start of its own text. */
export interface ThreadItem {
  snippet?: string;
}

export type FoldConfidence = "high" | "medium" | "low" | "none";

interface MatchItem {
  head: string;
  headShingles?: Set<string>;
}

const SHINGLE = 5;
const HEAD_MAX = 200;
const ADDRESS_RUN = /(?:https?:\/\/|mailto:|www\.)[^\s<>"')\]]*/gi;
const SEPARATORS =
  /[\s\u200b-\u200d\u0021-\u002f\u003a-\u0040\u005b-\u0060\u007b-\u007e\u2010-\u2027\u2030-\u205e\u3000-\u303f\uff01-\uff0f\uff1a-\uff20\uff3b-\uff40\uff5b-\uff65]+/g;

/** Reduces a text to its letters and digits, so that wrapping, quote marks and links make no difference. */
export function compactText(text: string): string {
  return text.toLowerCase().replace(ADDRESS_RUN, " ").replace(SEPARATORS, "");
}

function shingles(text: string): Set<string> {
  const found = new Set<string>();
  for (let at = 0; at + SHINGLE <= text.length; at++) found.add(text.slice(at, at + SHINGLE));
  return found;
}

/** The quoted history as one compact text for each message in it, the latest first. */
export function segments(quotedLines: readonly string[]): string[] {
  const lines = quotedLines.slice(0, 20_000);
  const found: string[] = [];
  let current: string[] = [];
  const close = () => {
    const compact = compactText(current.join("\n"));
    if (compact.length >= 2) found.push(compact.slice(0, 600));
    current = [];
  };
  for (let at = 0; at < lines.length && found.length < 30; at++) {
    const line = lines[at]!;
    if (!line.trim()) continue;
    // A divider between messages, such as "-----Original Message-----".
    if (isForwardLine(line) || isOriginal(line)) {
      close();
      continue;
    }
    // Both return the last line of the heading that starts here, or -1.
    const headingEnd = Math.max(headerBlockAt(lines, at), attributionAt(lines, at));
    if (headingEnd >= at) {
      close();
      at = headingEnd;
      continue;
    }
    if (current.length === 0 && (DATE_LINE.test(line) || TO_SUBJECT_LINE.test(line))) continue;
    current.push(line);
  }
  if (found.length < 30) close();
  return found;
}

function matches(segment: string, { head, headShingles }: MatchItem): boolean {
  if (head.length < 3) return false;
  if (!headShingles) return segment.startsWith(head);
  if (segment.includes(head.slice(0, 40))) return true;
  const segmentShingles = shingles(segment.slice(0, head.length + 200));
  let common = 0;
  for (const piece of headShingles) if (segmentShingles.has(piece)) common++;
  return common / headShingles.size >= 0.6;
}

function toMatchItem({ snippet }: ThreadItem): MatchItem | undefined {
  const compact = compactText((snippet ?? "").slice(0, 4000));
  if (compact.length < 3) return undefined;
  const head = compact.slice(0, HEAD_MAX);
  return { head, headShingles: head.length >= 12 ? shingles(head) : undefined };
}

/** How certain it is that the quoted history repeats the conversation's other messages. */
export function threadMatch(quotedLines: readonly string[], thread: readonly ThreadItem[]): FoldConfidence {
  const items = thread
    .slice(0, 500)
    .map(toMatchItem)
    .filter((item) => item !== undefined);
  const quoted = segments(quotedLines);
  if (items.length === 0 || quoted.length === 0) return "none";

  const confirmed = quoted.map((segment) => items.some((item) => matches(segment, item)));
  if (!confirmed[0]) return "low";
  const count = confirmed.filter(Boolean).length;
  if (count === quoted.length) return "high";
  return 2 * count >= quoted.length ? "medium" : "low";
}
