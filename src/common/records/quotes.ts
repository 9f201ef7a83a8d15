/** `reply`: history after the new text; `inline`: mixed with it or above it; `forward`: a forwarded message. */
export type QuoteKind = "reply" | "forward" | "inline";

/** `bottom-post`: the new text is below the history; `empty-visible`: there is no new text. */
export type QuoteReason = "folded" | "forward" | "inline" | "bottom-post" | "empty-visible";

/** The position of a body's quoted history. Only a `reply` that is `folded` may be hidden. */
export interface QuoteAnalysis {
  cutStart: number;
  cutEnd: number;
  kind: QuoteKind;
  quotedLines: string[];
  reason: QuoteReason;
}
