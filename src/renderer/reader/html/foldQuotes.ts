import { analyseHtml, analyseText, QUOTE_MAX_INPUT } from "../../../common/quotes/analyse";
import { textToHtml } from "../../../common/quotes/textToHtml";
import type { MessageBody, MessageSummary } from "../../../common/records/messages";
import type { QuoteAnalysis, QuoteKind, QuoteReason } from "../../../common/records/quotes";
import { type FoldConfidence, type ThreadItem, threadMatch } from "./threadMatch";

type SplitReason = QuoteReason | "no-quote" | "too-large" | "standalone" | "no-match";

/** What is shown at once, the quoted history and what stands below it. */
export interface Pieces {
  visible: string;
  quoted: string;
  trailing: string;
}

interface BodyParts extends Pieces {
  kind: QuoteKind | "none";
  confidence: FoldConfidence;
  fold: boolean;
  reason: SplitReason;
}

interface QuoteSplit extends BodyParts {
  format: Format;
}

type Format = "html" | "text";

interface FoldContext {
  subject: string;
  /** The conversation's other messages: a quote is folded only when they show what it hides. */
  thread: ThreadItem[];
}

const HTML_TAG = /<(?:html|body|div|p|br|blockquote|span|table|font|b|i|a)\b/i;
const sniffFormat = (content: string): Format => (HTML_TAG.test(content.slice(0, 20_000)) ? "html" : "text");

export function threadContext(thread: readonly MessageSummary[], selfId: string): ThreadItem[] {
  return thread.filter((message) => message.id !== selfId).map(({ snippet }) => ({ snippet }));
}

function splitQuoted(
  content: string | null | undefined,
  context: FoldContext & { format?: Format },
): QuoteSplit {
  const input = content ?? "";
  const format = context.format ?? sniffFormat(input);
  const whole = (
    reason: SplitReason,
    kind: QuoteSplit["kind"] = "none",
    confidence: FoldConfidence = "none",
  ): QuoteSplit => ({
    format,
    visible: input,
    quoted: "",
    trailing: "",
    kind,
    confidence,
    fold: false,
    reason,
  });
  if (!input) return whole("no-quote");
  if (input.length > QUOTE_MAX_INPUT) return whole("too-large");

  const analysis = (format === "html" ? analyseHtml : analyseText)(input, context.subject);
  if (!analysis) return whole("no-quote");
  if (analysis.kind !== "reply" || analysis.reason !== "folded") return whole(analysis.reason, analysis.kind);
  if (context.thread.length === 0) return whole("standalone", "reply");
  const confidence = threadMatch(analysis.quotedLines, context.thread);
  if (confidence !== "high" && confidence !== "medium") return whole("no-match", "reply", confidence);
  return { format, ...cut(input, format, analysis), kind: "reply", confidence, fold: true, reason: "folded" };
}

function cut(input: string, format: Format, { cutStart, cutEnd }: QuoteAnalysis) {
  const visible = input.slice(0, cutStart);
  return {
    visible: format === "text" ? visible.trimEnd() : visible,
    quoted: input.slice(cutStart, cutEnd),
    trailing: input.slice(cutEnd),
  };
}

type Body = Partial<Pick<MessageBody, "html" | "text">>;

/** A body in one piece of HTML, whichever form it came in. */
export function wholeBody({ html, text }: Body): Pieces {
  return { visible: html?.trim() ? html : textToHtml(text ?? ""), quoted: "", trailing: "" };
}

/** Splits a body into pieces of HTML, whichever form it came in. */
export function splitBody(body: Body, context: FoldContext): BodyParts {
  if (body.html?.trim()) return splitQuoted(body.html, { ...context, format: "html" });

  const split = splitQuoted(body.text, { ...context, format: "text" });
  const trailing = split.trailing.trimEnd().replace(/^\s*\n/, "");
  return {
    ...split,
    visible: textToHtml(split.visible),
    quoted: split.fold ? textToHtml(split.quoted.trimEnd()) : "",
    trailing: trailing ? textToHtml(trailing) : "",
  };
}

/** Runs a pass over each piece that holds anything; the visible one always does. */
export function mapParts(parts: Pieces, pass: (html: string) => string): Pieces {
  return {
    visible: pass(parts.visible),
    quoted: parts.quoted && pass(parts.quoted),
    trailing: parts.trailing && pass(parts.trailing),
  };
}
