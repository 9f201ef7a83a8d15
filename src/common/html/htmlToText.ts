import type { MessageBody } from "../records/messages";
import { parseHtml } from "./parseHtml";
import { htmlText } from "./visibleText";

/** Plain text of HTML, for the search index and for prompts. */
export const htmlToText = (html: string): string => htmlText(parseHtml(html), 0, html.length);

/** The text of a body, read from its HTML when it has no other. */
export function bodyText(body: Pick<MessageBody, "text" | "html"> | null): string {
  return body?.text || htmlToText(body?.html ?? "");
}
