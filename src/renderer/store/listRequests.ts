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
  const tab = categories ? { categories } : {};
  if (view.kind === "label") return { labelId: view.labelId };
  if (view.kind === "folder") return { folderId: view.folderId, ...tab };
  return view.kind === "role" ? { role: view.role, ...tab } : null;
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
  const startedAt = Date.now();
  const response = await mail.messages.get(id);
  return withChangesSince(startedAt, response ? [response] : [])[0];
}

/** Whether a previously listed row may still be further down than these rows. */
function isBelow(row: MessageSummary, rows: readonly MessageSummary[]): boolean {
  const last = rows.at(-1);
  return last !== undefined && last.date >= row.date && !rows.some(({ id }) => id === row.id);
}

/**
 * Loads at least `depth` rows of a view, in several requests if necessary. Goes on until it has found the row `reach`,
 * which new mail may have pushed down.
 */
export async function listDeep(
  view: MailView,
  categories: InboxCategory[] | undefined,
  depth: number,
  reach?: MessageSummary,
): Promise<MessageSummary[]> {
  if (view.kind === "search") return mail.messages.search(view.query);
  if (view.kind === "aisearch") return mail.ai.runSearch(view.spec);
  if (view.kind === "priority") return listByPriority(view.label);
  if (view.kind === "snoozed") return mail.messages.list({ snoozedOnly: true, limit: SNOOZED_MAX });
  const query = listQuery(view, categories)!;
  const rows: MessageSummary[] = [];
  while (rows.length < depth || (reach && isBelow(reach, rows))) {
    const limit = rows.length < depth ? Math.min(ROWS_PER_REQUEST_MAX, depth - rows.length) : PAGE_SIZE;
    const page = await listAfter(query, rows.at(-1), limit);
    rows.push(...page);
    if (page.length < limit) break;
  }
  return rows;
}

/** The folders that the server can fill with older mail. */
export function olderScope(view: MailView): OlderScope | null {
  if (view.kind === "folder") return { folderId: view.folderId };
  return view.kind === "role" ? { role: view.role } : null;
}

/** Loads the next page, asking the server if too little of it is stored locally. */
export async function listOlder(
  query: MessageQuery,
  scope: OlderScope | null,
  last: MessageSummary | undefined,
): Promise<{ page: MessageSummary[]; exhausted: boolean }> {
  let page = await listAfter(query, last, PAGE_SIZE);
  let exhausted = scope === null;
  for (let request = 0; scope && request < SERVER_REQUESTS_MAX; request++) {
    const until = page.length >= PAGE_SIZE ? { until: page.at(-1)!.date } : {};
    const older = await mail.messages.loadOlder({ ...scope, ...until });
    exhausted = older.exhausted;
    if (older.pulled > 0) page = await listAfter(query, last, PAGE_SIZE);
    if (older.pulled === 0 || page.length >= PAGE_SIZE || exhausted) break;
  }
  return { page, exhausted };
}
