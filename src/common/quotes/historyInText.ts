import type { QuoteAnalysis, QuoteReason } from "../records/quotes";
import { type Heading, headingAt, nextWithText } from "./lines";

/** The quoted history as found, before the text around it has been considered. */
export interface QuotedHistory extends Omit<QuoteAnalysis, "reason"> {
  /** Why the history isn't folded away, if that is known already. */
  reason?: QuoteReason;
}

export const isQuoted = (line: string | undefined) => /^[ \t]*>/.test(line ?? "");
const isBlank = (line: string | undefined) => !line?.trim();

function withoutQuotePrefix(line: string): string {
  let text = line;
  while (isQuoted(text)) text = text.slice(text.indexOf(">") + 1);
  return text !== line && /^[ \t]/.test(text) ? text.slice(1) : text;
}

/** Finds the heading of earlier mail, or its first quoted line ("tail") if it has none. */
function findHeading(lines: readonly string[]): Heading | undefined {
  for (let i = 0; i < lines.length; i++) {
    if (isBlank(lines[i])) continue;
    if (isQuoted(lines[i])) return { kind: "tail", line: i, lastLine: i };
    const heading = headingAt(lines, i);
    if (heading) return heading;
  }
  return undefined;
}

/** The last quoted line of the run that begins at a quoted line. */
function quoteRunEnd(lines: readonly string[], start: number): number {
  let last = start;
  for (let i = start; i < lines.length && (isQuoted(lines[i]) || isBlank(lines[i])); i++) {
    if (isQuoted(lines[i])) last = i;
  }
  return last;
}

function historyEnd(lines: readonly string[], heading: Heading): number {
  if (heading.kind === "tail") return quoteRunEnd(lines, heading.line);
  // An attribution such as "On … wrote:". The sender's own text can follow the mail that it introduces.
  if (heading.kind === "attr") {
    const next = nextWithText(lines, heading.lastLine + 1);
    if (isQuoted(lines[next])) return quoteRunEnd(lines, next);
  }
  return lines.length - 1;
}

export function historyInText(text: string): QuotedHistory | undefined {
  const rawLines = text.split("\n");
  const lines = rawLines.map((line) => (line.endsWith("\r") ? line.slice(0, -1) : line));
  const heading = findHeading(lines);
  if (!heading) return undefined;

  const first = heading.line;
  const last = historyEnd(lines, heading);

  const offsetOf = (line: number) => rawLines.slice(0, line).reduce((sum, raw) => sum + raw.length + 1, 0);
  const cutStart = offsetOf(first);
  const cutEnd = Math.min(text.length, offsetOf(last) + (lines[last]?.length ?? 0) + 1);

  const history: QuotedHistory = {
    cutStart,
    cutEnd,
    kind: "reply",
    quotedLines: lines.slice(first, last + 1).map(withoutQuotePrefix),
  };
  if (heading.kind === "forward") history.kind = history.reason = "forward";
  else if (lines.slice(last + 1).some(isQuoted)) history.kind = history.reason = "inline";
  return history;
}
