import { bodyText } from "../../common/html/htmlToText";
import { bodySnippet } from "../../common/quotes/analyse";
import type { MessageBody } from "../../common/records/messages";

/** What the list and the search need of a body. */
export interface BodyTexts {
  snippet: string;
  searched: string;
}

export const bodyTexts = ({ text, html }: Pick<MessageBody, "text" | "html">): BodyTexts => ({
  snippet: bodySnippet({ text, html }),
  searched: bodyText({ text, html }),
});
