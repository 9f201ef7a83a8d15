import { bodySnippet } from "../../common/quotes/analyse";
import { num, str } from "../store/rows";
import { getKv, setKv } from "../store/settings";
import { getBody } from "./bodies";
import type { MailStore } from "./mailStore";
import { setSnippet } from "./messages";

/** Preview lines for mail whose body earlier versions stored without one, or with quoted history in it. */

const CHUNK_MS = 25;
const SNIPPET_PROGRESS = "snippets.newText";

/**
 * Rewrites, chunk by chunk, preview lines from the time when they still showed quoted history.
 * A chunk ends early when long bodies take too long, so that it never blocks the window. `changed` lists the ids of
 * the accounts with new preview lines.
 */
export function refreshQuoteFreeSnippets(
  store: MailStore,
  limit = 300,
): { done: boolean; changed: string[] } {
  const progress = getKv(store, SNIPPET_PROGRESS, { rowid: 0, done: false });
  if (progress.done) return { done: true, changed: [] };
  const rows = store
    .stmt(
      `SELECT rowid, id, account_id, snippet FROM messages
       WHERE rowid > ? AND body_cached = 1 ORDER BY rowid LIMIT ?`,
    )
    .all(progress.rowid, limit);
  const changed = new Set<string>();
  const end = performance.now() + CHUNK_MS;
  let read = 0;
  const done = store.transaction(() => {
    for (const row of rows) {
      if (read > 0 && performance.now() > end) break;
      read++;
      const snippet = snippetOf(store, row.id);
      if (snippet === "" || snippet === row.snippet) continue;
      setSnippet(store, str(row.id), snippet);
      changed.add(str(row.account_id));
    }
    const rowid = num(rows[read - 1]?.rowid ?? progress.rowid);
    const ended = read === rows.length && read < limit;
    setKv(store, SNIPPET_PROGRESS, { rowid, done: ended });
    return ended;
  });
  return { done, changed: [...changed] };
}

/** One mail that cannot be read must not stop the others, and is not tried again. */
function snippetOf(store: MailStore, messageId: unknown): string {
  try {
    return bodySnippet(getBody(store, str(messageId)) ?? { text: null, html: null });
  } catch {
    return "";
  }
}
