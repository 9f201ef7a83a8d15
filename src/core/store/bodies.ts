import { bodySnippet } from "../../common/quotes/analyse";
import type { HeaderMap } from "../../common/records/categories";
import type { AuthResults, EmailAddress, MessageBody } from "../../common/records/messages";
import type { SecurityOutcome } from "../../common/records/security";
import { htmlToText } from "../mime/htmlToText";
import { getMessage, indexMessage, setSnippet } from "./messages";
import { json, nullableStr, num, parse, str } from "./rows";
import { getKv, setKv } from "./settings";
import type { Store } from "./store";

const UNKNOWN_AUTH: AuthResults = { spf: "unknown", dkim: "unknown", dmarc: "unknown" };
const SNIPPETS_A_START = 2000;
const START_MS = 100;
const CHUNK_MS = 25;
const SNIPPET_PROGRESS = "snippets.quoteFree";

export function getBody(store: Store, messageId: string): MessageBody | null {
  const row = store.stmt("SELECT * FROM message_bodies WHERE message_id = ?").get(messageId);
  if (!row) return null;
  return {
    messageId,
    text: nullableStr(row.text),
    html: nullableStr(row.html),
    headers: parse<HeaderMap>(row.headers_json, {}),
    auth: parse(row.auth_json, { ...UNKNOWN_AUTH }),
    security: parse<SecurityOutcome | null>(row.security_json, null),
  };
}

/** Stores a downloaded body, and with it the preview line, the full text and a better-founded tab. */
export function setBody(store: Store, body: MessageBody): void {
  store.transaction(() => {
    store
      .stmt(
        `INSERT INTO message_bodies (message_id, text, html, headers_json, auth_json, security_json)
         VALUES (?, ?, ?, ?, ?, ?)
         ON CONFLICT (message_id) DO UPDATE SET
           text = excluded.text, html = excluded.html, headers_json = excluded.headers_json,
           auth_json = excluded.auth_json, security_json = excluded.security_json`,
      )
      .run(
        body.messageId,
        body.text,
        body.html,
        json(body.headers),
        json(body.auth),
        body.security ? json(body.security) : null,
      );
    store.stmt("UPDATE messages SET body_cached = 1 WHERE id = ?").run(body.messageId);
    const message = getMessage(store, body.messageId);
    if (!message) return;
    const snippet = bodySnippet(body);
    if (snippet !== "" && snippet !== message.snippet) setSnippet(store, message.id, snippet);
    indexMessage(store, message, body.text || htmlToText(body.html ?? ""));
    if (Object.keys(body.headers).length > 0) store.cats.refineWithHeaders(message.id, body.headers);
  });
}

/**
 * Gives cached messages without a preview line one, as far as a start has time for it; the refresh below reaches the
 * others. Once that has seen all mail, only pictures without words are left, and nobody waits for them again.
 */
export function backfillSnippets(store: Store): void {
  if (snippetProgress(store).done) return;
  const rows = store
    .stmt("SELECT id FROM messages WHERE snippet = '' AND body_cached = 1 LIMIT ?")
    .all(SNIPPETS_A_START);
  if (rows.length === 0) return;
  const end = performance.now() + START_MS;
  store.transaction(() => {
    for (const row of rows) {
      if (performance.now() > end) break;
      const snippet = snippetOf(store, row.id);
      if (snippet !== "") setSnippet(store, str(row.id), snippet);
    }
  });
}

const snippetProgress = (store: Store) => getKv(store, SNIPPET_PROGRESS, { rowid: 0, done: false });

/**
 * Rewrites, chunk by chunk, preview lines from the time when they still showed quoted history.
 * A chunk ends early when long bodies take their time, so that nobody waits for it.
 */
export function refreshQuoteFreeSnippets(store: Store, limit = 300): { done: boolean; changed: string[] } {
  const progress = snippetProgress(store);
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
function snippetOf(store: Store, messageId: unknown): string {
  const body = store.stmt("SELECT text, html FROM message_bodies WHERE message_id = ?").get(messageId);
  try {
    return bodySnippet({ text: nullableStr(body?.text), html: nullableStr(body?.html) });
  } catch {
    return "";
  }
}

/** Notes a recipient of sent mail; earlier mail from somebody newly written to moves to primary. */
export function bumpContact(store: Store, address: EmailAddress, _source: "sent", weight = 1): void {
  store.book.noteSent(address, weight);
  const added = store.cats.noteSentTo([address]);
  if (added.length > 0) store.cats.promoteCorrespondents(added);
}
