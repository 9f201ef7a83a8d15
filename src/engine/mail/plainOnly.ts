import { htmlToText } from "../../common/html/htmlToText";
import type { MessageBody } from "../../common/records/messages";
import type { MailDb } from "../../core/mailDb";

/** The ids of the messages whose HTML has hung, crashed or held up the page, oldest first. */
const KEY = "plainOnlyMessages";
const ENTRIES_MAX = 1000;

const plainOnly = (store: MailDb) => store.getKv<string[]>(KEY, []);

export const isPlainOnly = (store: MailDb, messageId: string) => plainOnly(store).includes(messageId);

/** Stops serving the message's HTML unless the user asks for it. The HTML stays in the store. */
export function showAsPlainText(store: MailDb, messageId: string): void {
  store.setKv(KEY, [...new Set([...plainOnly(store), messageId])].slice(-ENTRIES_MAX));
}

/** Replaces HTML that has hung the page with its plain text. */
export function withoutHangingHtml(store: MailDb, body: MessageBody): MessageBody {
  if (!isPlainOnly(store, body.messageId)) return body;
  const text = body.text?.trim() ? body.text : htmlToText(body.html ?? "");
  return { ...body, text, html: null, isPlainOnly: true };
}
