const THAI = /[\u0e00-\u0e7f]/g;

/** Estimates the tokens in a text, for services that don't count them. */
export function estimateTokens(text: string): number {
  const thai = text.match(THAI)?.length ?? 0;
  return Math.ceil((text.length - thai) / 4 + thai / 1.5);
}

/** One token for up to four letters from a to z, for a run of line breaks, and for any other visible character. */
const PIECES = /[a-z]{1,4}|\n+|[^\sa-z]/gi;

/** A generous estimate of the tokens in any text, for context windows that must not overflow. */
export const tokenUpperBound = (text: string): number => text.match(PIECES)?.length ?? 0;
