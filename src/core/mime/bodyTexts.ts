import { bodyText } from "../../common/html/htmlToText";
import { bodySnippet } from "../../common/quotes/analyse";
import type { MessageBody } from "../../common/records/messages";

/** Some 250 pages. The index takes a second for the few texts that are ten times as long. */
const SEARCHED_MAX = 500_000;

/** What the list and the search need of a body. */
export interface BodyTexts {
  snippet: string;
  searched: string;
}

export const bodyTexts = ({ text, html }: Pick<MessageBody, "text" | "html">): BodyTexts => ({
  snippet: bodySnippet({ text, html }),
  searched: bodyText({ text, html }).slice(0, SEARCHED_MAX),
});
