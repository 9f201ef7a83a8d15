import type { HeaderMap } from "../../common/records/categories";
import type { MessageBody } from "../../common/records/messages";
import type { SecurityOutcome } from "../../common/records/security";
import { UNKNOWN_AUTH } from "../mime/authResults";
import { type BodyTexts, extractBodyTexts } from "../mime/bodyTexts";
import { withoutAlteredText } from "../secure/alteredText";
import { json, nullableStr, parse } from "../store/rows";
import { upsertRow } from "../store/writeRow";
import { indexMessage } from "./fullText";
import type { MailStore } from "./mailStore";
import { getMessage, setSnippet } from "./messages";

export function getBody(store: MailStore, messageId: string): MessageBody | null {
  const row = store
    .stmt(
      `SELECT b.*, p.message_id IS NOT NULL AS is_partial
       FROM message_bodies b LEFT JOIN partial_bodies p USING (message_id) WHERE message_id = ?`,
    )
    .get(messageId);
  if (!row) return null;
  return withoutAlteredText({
    messageId,
    text: nullableStr(row.text),
    html: nullableStr(row.html),
    headers: parse<HeaderMap>(row.headers_json, {}),
    auth: parse(row.auth_json, { ...UNKNOWN_AUTH }),
    security: parse<SecurityOutcome | null>(row.security_json, null),
    ...(row.is_partial === 1 && { isPartial: true }),
  });
}

/** Whether reading a message failed, so that only its header is stored. */
export function hasOnlyHeader(store: MailStore, messageId: string): boolean {
  const isUnread = "SELECT 1 FROM partial_bodies JOIN message_bodies USING (message_id)";
  const row = store.stmt(`${isUnread} WHERE message_id = ? AND text IS NULL AND html IS NULL`).get(messageId);
  return row !== undefined;
}

/** The verdict on a signed or encrypted body, without the body. */
export function getSecurityOutcome(store: MailStore, messageId: string): SecurityOutcome | null {
  const row = store.stmt("SELECT security_json FROM message_bodies WHERE message_id = ?").get(messageId);
  return parse<SecurityOutcome | null>(row?.security_json, null);
}

/** Whether the stored body of a message came encrypted. Its preview and its full text then hold decrypted text, too. */
export const hasArrivedEncrypted = (store: MailStore, messageId: string): boolean =>
  getSecurityOutcome(store, messageId)?.encrypted ?? false;

/** Stores a downloaded body, and with it the preview line, the full text and a more accurate tab. */
export function setBody(store: MailStore, body: MessageBody, texts = extractBodyTexts(body)): void {
  store.transaction(() => {
    const row = {
      message_id: body.messageId,
      text: body.text,
      html: body.html,
      headers_json: json(body.headers),
      auth_json: json(body.auth),
      security_json: body.security ? json(body.security) : null,
    };
    upsertRow(store, "message_bodies", row, { key: ["message_id"] });
    store.stmt("UPDATE messages SET body_cached = 1 WHERE id = ?").run(body.messageId);
    const markPartial = body.isPartial
      ? "INSERT OR IGNORE INTO partial_bodies VALUES (?)"
      : "DELETE FROM partial_bodies WHERE message_id = ?";
    store.stmt(markPartial).run(body.messageId);
    const message = getMessage(store, body.messageId);
    if (!message) return;
    const { snippet, searchText } = texts;
    const isPreviewStale = snippet !== "" || body.security?.mayBeAltered;
    if (isPreviewStale && snippet !== message.snippet) setSnippet(store, message.id, snippet);
    indexMessage(store, message, searchText);
    if (Object.keys(body.headers).length > 0) store.cats.refineWithHeaders(message.id, body.headers);
  });
}

/** Makes a message whose body isn't stored findable by its text, and shows the preview line. */
export function indexText(store: MailStore, id: string, { snippet, searchText }: BodyTexts): void {
  const message = getMessage(store, id);
  if (!message || message.bodyCached) return;
  // A blank tells that even an empty text has been read.
  setSnippet(store, id, snippet || " ");
  indexMessage(store, message, searchText);
}
