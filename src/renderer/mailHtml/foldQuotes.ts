import { analyseHtml, analyseText, QUOTE_MAX_INPUT } from "../../common/quotes/analyse";
import type { MessageBody, MessageSummary } from "../../common/records/messages";
import type { QuoteReason } from "../../common/records/quotes";
import { textToHtml } from "../../common/textToHtml";
import { type FoldConfidence, type ThreadItem, threadMatch } from "./threadMatch";

type SplitReason = QuoteReason | "no-quote" | "too-large" | "standalone" | "no-match";

/** The text that is shown at once, the quoted history, and the text below it. */
export interface BodyPieces {
  visible: string;
  quoted: string;
  trailing: string;
}

/** The pieces, with the decision whether the quoted one is folded. */
interface BodyParts extends BodyPieces {
  fold: boolean;
  /** How certain it is that the quoted text appears elsewhere in the conversation. */
  confidence: FoldConfidence;
  reason: SplitReason;
}

interface FoldContext {
  subject: string;
  /** The conversation's other messages. A quote is folded only if they contain its text. */
  thread: ThreadItem[];
}

/** The start of each other message's text, to compare the quoted history with. */
export function threadContext(thread: readonly MessageSummary[], selfId: string): ThreadItem[] {
  return thread.filter((message) => message.id !== selfId).map(({ snippet }) => ({ snippet }));
}

function splitQuoted(
  input: string,
  analyse: typeof analyseHtml,
  { subject, thread }: FoldContext,
): BodyParts {
  const whole = (reason: SplitReason, confidence: FoldConfidence = "none"): BodyParts => ({
    visible: input,
    quoted: "",
    trailing: "",
    fold: false,
    confidence,
    reason,
  });
  if (!input) return whole("no-quote");
  if (input.length > QUOTE_MAX_INPUT) return whole("too-large");

  const analysis = analyse(input, subject);
  if (!analysis) return whole("no-quote");
  const { kind, reason, quotedLines, cutStart, cutEnd } = analysis;
  if (kind !== "reply" || reason !== "folded") return whole(reason);
  if (thread.length === 0) return whole("standalone");
  const confidence = threadMatch(quotedLines, thread);
  if (confidence !== "high" && confidence !== "medium") return whole("no-match", confidence);
  return {
    visible: input.slice(0, cutStart),
    quoted: input.slice(cutStart, cutEnd),
    trailing: input.slice(cutEnd),
    fold: true,
    confidence,
    reason,
  };
}

type Body = Partial<Pick<MessageBody, "html" | "text">>;

/** A body in one piece of HTML, whichever form it came in. */
export function wholeBody({ html, text }: Body): BodyPieces {
  return { visible: html?.trim() ? html : textToHtml(text ?? ""), quoted: "", trailing: "" };
}

/** Splits a body into pieces of HTML, whichever form it came in. */
export function splitBody({ html, text }: Body, context: FoldContext): BodyParts {
  if (html?.trim()) return splitQuoted(html, analyseHtml, context);

  const split = splitQuoted(text ?? "", analyseText, context);
  const trailing = split.trailing.trimEnd().replace(/^\s*\n/, "");
  return {
    ...split,
    visible: textToHtml(split.fold ? split.visible.trimEnd() : split.visible),
    quoted: split.fold ? textToHtml(split.quoted.trimEnd()) : "",
    trailing: trailing ? textToHtml(trailing) : "",
  };
}

/** Applies `convert` to each non-empty piece, and always to the visible one. */
export function mapParts(pieces: BodyPieces, convert: (html: string) => string): BodyPieces {
  return {
    visible: convert(pieces.visible),
    quoted: pieces.quoted && convert(pieces.quoted),
    trailing: pieces.trailing && convert(pieces.trailing),
  };
}
