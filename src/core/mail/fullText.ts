import type { EmailAddress, MessageSummary } from "../../common/records/messages";
import { json, str } from "../store/rows";
import { toIndexText } from "../store/unspacedText";
import type { MailStore } from "./mailStore";

/** The full-text index that search uses. */

/** Call before the messages are deleted: their index rows are found through them. */
export function removeFromIndex(store: MailStore, ids: string[]): void {
  if (ids.length === 0) return;
  store
    .stmt(
      `DELETE FROM messages_fts WHERE rowid IN (SELECT rowid FROM messages WHERE id IN (SELECT value FROM json_each(?)))`,
    )
    .run(json(ids));
}

/** Without a body text, the previously indexed one is kept. */
export function indexMessage(store: MailStore, message: MessageSummary, bodyText: string | null): void {
  const rowid = store.stmt("SELECT rowid FROM messages WHERE id = ?").get(message.id)?.rowid;
  if (rowid === undefined) return;
  const indexed = store.stmt("SELECT body FROM messages_fts WHERE rowid = ?").get(rowid);
  if (!indexed) {
    indexNewMessage(store, Number(rowid), message, bodyText ?? message.snippet);
    return;
  }
  store
    .stmt("UPDATE messages_fts SET subject = ?, sender = ?, recipients = ?, body = ? WHERE rowid = ?")
    .run(...headerColumns(message), bodyText === null ? str(indexed.body) : toIndexText(bodyText), rowid);
}

export function indexNewMessage(
  store: MailStore,
  rowid: number | bigint,
  message: MessageSummary,
  body: string,
): void {
  store
    .stmt("INSERT INTO messages_fts (rowid, subject, sender, recipients, body) VALUES (?, ?, ?, ?, ?)")
    .run(rowid, ...headerColumns(message), toIndexText(body));
}

function headerColumns(message: MessageSummary): [subject: string, sender: string, recipients: string] {
  const nameAndAddress = ({ name, email }: EmailAddress) => `${toIndexText(name)} ${email}`;
  return [
    toIndexText(message.subject),
    message.from ? nameAndAddress(message.from) : "",
    [...message.to, ...message.cc].map(nameAndAddress).join(" "),
  ];
}
