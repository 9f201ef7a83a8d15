import type { InboxCategory } from "../../common/records/categories";
import type { MessageQuery, MessageSummary, PriorityLabel } from "../../common/records/messages";
import type { OlderScope } from "../../common/records/requests";
import { withChangesSince } from "./recentChanges";
import type { MailView } from "./state";

/** The requests that fetch a view's rows. */

export const PAGE_SIZE = 100;
const ROWS_PER_REQUEST_MAX = 500;
const SNOOZED_MAX = 500;
const PRIORITY_MAX = 300;
const SERVER_REQUESTS_MAX = 3;

/** The order of the priority view; mail without a label comes last. */
const PRIORITY_RANK: Record<string, number> = { needs_reply: 0, fyi: 1, receipt: 2, newsletter: 3 };
const UNLABELLED_RANK = 9;

/** The query for a paged view; null for a view that is loaded all at once. */
export function listQuery(view: MailView, categories?: InboxCategory[]): MessageQuery | null {
  if (view.kind === "label") return { labelId: view.labelId };
  const folders = olderScope(view);
  return folders && { ...folders, ...(categories && { categories }) };
}

export function listAfter(
  query: MessageQuery,
  last: MessageSummary | undefined,
  limit: number,
): Promise<MessageSummary[]> {
  const cursor = last ? { before: last.date, beforeId: last.id } : {};
  return mail.messages.list({ ...query, ...cursor, limit });
}

/** The inbox with the mail that needs a reply first; newest first within each priority. */
async function listByPriority(label: PriorityLabel | undefined): Promise<MessageSummary[]> {
  const rows = await mail.messages.list({ role: "inbox", limit: PRIORITY_MAX, ...(label && { label }) });
  const rank = ({ aiLabel }: MessageSummary) => PRIORITY_RANK[aiLabel ?? ""] ?? UNLABELLED_RANK;
  return rows.toSorted((a, b) => rank(a) - rank(b));
}

/** Reads one message, and applies any changes made to it during the request. */
export async function readRow(id: string): Promise<MessageSummary | undefined> {
  const startedAt = performance.now();
  const response = await mail.messages.get(id);
  return withChangesSince(startedAt, response ? [response] : [])[0];
}

/** Loads at least `count` rows of a view, and all down to the row `last`. `isCut` if more is stored below. */
export async function listThrough(
  view: MailView,
  categories: InboxCategory[] | undefined,
  count: number,
  last: MessageSummary | undefined,
): Promise<{ rows: MessageSummary[]; isCut: boolean }> {
  const query = listQuery(view, categories);
  if (!query) {
    const rows = await listAtOnce(view);
    return { rows, isCut: rows.length >= PAGE_SIZE };
  }
  const isLast = ({ id }: MessageSummary) => id === last?.id;
  // If the last row is gone, its date tells how far to go. Snoozed mail that has woken is listed above its date.
  const isNotBelow = ({ date }: MessageSummary) => last !== undefined && date >= last.date;
  const rows: MessageSummary[] = [];
  for (;;) {
    // One row more shows whether there are any below.
    const limit = Math.min(ROWS_PER_REQUEST_MAX, Math.max(PAGE_SIZE, count + 1 - rows.length));
    const page = await listAfter(query, rows.at(-1), limit);
    rows.push(...page);
    const isCut = page.length >= limit;
    const isReached = rows.slice(0, -1).some(isLast) || !page.some(isNotBelow);
    if (isCut && (rows.length <= count || !isReached)) continue;
    const index = rows.some(isLast) ? rows.findIndex(isLast) : rows.findLastIndex(isNotBelow);
    const end = Math.max(index + 1, count);
    return { rows: rows.slice(0, end), isCut: isCut || rows.length > end };
  }
}

function listAtOnce(view: MailView): Promise<MessageSummary[]> {
  if (view.kind === "search") return mail.messages.search(view.query);
  if (view.kind === "aisearch") return mail.ai.runSearch(view.spec);
  if (view.kind === "priority") return listByPriority(view.label);
  return mail.messages.list({ snoozedOnly: true, limit: SNOOZED_MAX });
}

/** The folders that the server can fill with older mail. */
export function olderScope(view: MailView): OlderScope | null {
  if (view.kind === "folder") return { folderId: view.folderId };
  return view.kind === "role" ? { role: view.role } : null;
}

/** Has the server add older mail until the next page is full. */
export async function fetchOlder(
  query: MessageQuery,
  scope: OlderScope,
  last: MessageSummary | undefined,
): Promise<"idle" | "done"> {
  for (let request = 1; ; request++) {
    const page = await listAfter(query, last, PAGE_SIZE);
    const until = page.length >= PAGE_SIZE ? { until: page.at(-1)!.date } : {};
    const { pulled, exhausted } = await mail.messages.loadOlder({ ...scope, ...until });
    if (exhausted || pulled === 0 || request === SERVER_REQUESTS_MAX) return exhausted ? "done" : "idle";
  }
}
