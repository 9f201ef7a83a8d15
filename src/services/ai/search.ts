import type { SearchSpec } from "../../common/records/ai";
import type { EmailAddress, MessageSummary } from "../../common/records/messages";
import { type AiContext, today } from "./aiContext";
import { AiError } from "./aiError";
import { requireAiAllowed } from "./allowed";
import type { InboxIndex } from "./inboxIndex/inboxIndex";
import { heuristicSearchSpec, parseSearchSpec } from "./searchSpec";

/** Search in everyday words: the query is parsed into conditions that the user can correct, then run. */

const EXACT_RESULTS_MAX = 200;
const SIMILAR_RESULTS_MAX = 30;
const SCORE_MIN = 0.35;

/** SQL patterns for names and types of files. */
const ATTACHMENT_PATTERNS: Record<NonNullable<SearchSpec["attachmentType"]>, string[]> = {
  pdf: ["%.pdf", "application/pdf"],
  image: ["image/%", "%.png", "%.jpg", "%.jpeg", "%.gif", "%.webp"],
  doc: [
    "%.doc",
    "%.docx",
    "application/msword",
    "application/vnd.openxmlformats-officedocument.wordprocessingml%",
  ],
  xls: [
    "%.xls",
    "%.xlsx",
    "%.csv",
    "application/vnd.ms-excel",
    "application/vnd.openxmlformats-officedocument.spreadsheetml%",
    "text/csv",
  ],
  zip: ["%.zip", "%.7z", "%.rar", "application/zip", "application/x-7z-compressed"],
};

/** Asks a model which conditions the user means, and falls back to word-based rules if it doesn't help. */
export async function parseSearch(ai: AiContext, query: string): Promise<SearchSpec> {
  const byWords = heuristicSearchSpec(query);
  requireAiAllowed(ai.store, "nlSearch");
  try {
    const { text } = await ai.ask({ feature: "nlSearch", input: { query, today: today() }, tier: "cheap" });
    const spec = parseSearchSpec(text);
    return Object.keys(spec).length > 0 ? spec : byWords;
  } catch (error) {
    // "entitlement": the limit of the maker's service is used up.
    if (error instanceof AiError && (error.kind === "disabled" || error.kind === "entitlement")) throw error;
    return byWords;
  }
}

/** Words are found by their beginning, so "invoice" finds "invoices", too. */
const withoutPlural = (words?: string) => words?.replace(/(?<=\w{4})s\b/gi, "");

/** Exact matches first, then mail with a similar meaning that meets the remaining conditions. */
export async function runSearch(
  ai: AiContext,
  index: InboxIndex,
  spec: SearchSpec,
  accountId?: string,
): Promise<MessageSummary[]> {
  const { folder, attachmentType, ...conditions } = spec;
  const exact = ai.store.searchStructured({
    ...conditions,
    terms: withoutPlural(spec.terms),
    subject: withoutPlural(spec.subject),
    folderRole: folder,
    attachmentPatterns: attachmentType && ATTACHMENT_PATTERNS[attachmentType],
    accountId,
    limit: EXACT_RESULTS_MAX,
  });
  if (!spec.terms?.trim()) return exact;
  const known = new Set(exact.map(({ id }) => id));
  const similar = await index
    .find(spec.terms, index.includedAccounts(accountId), SIMILAR_RESULTS_MAX, SCORE_MIN)
    .catch(() => null);
  const further = (similar ?? []).map(({ message }) => message);
  return [...exact, ...further.filter((message) => !known.has(message.id) && meetsConditions(message, spec))];
}

const addressContains = ({ name, email }: EmailAddress, text: string) =>
  `${name} ${email}`.toLowerCase().includes(text.toLowerCase());

function meetsConditions(
  { from, to, date, flags, hasAttachments }: MessageSummary,
  spec: SearchSpec,
): boolean {
  return (
    (!spec.from || (from !== null && addressContains(from, spec.from))) &&
    (!spec.to || to.some((address) => addressContains(address, spec.to!))) &&
    (!spec.after || date >= spec.after) &&
    (!spec.before || date < spec.before) &&
    (!spec.unread || !flags.seen) &&
    (!spec.starred || flags.flagged) &&
    (!spec.hasAttachment || hasAttachments)
  );
}
