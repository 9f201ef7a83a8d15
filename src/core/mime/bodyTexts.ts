import { bodyText } from "../../common/html/htmlToText";
import { bodySnippet } from "../../common/quotes/analyse";
import type { MessageBody } from "../../common/records/messages";

/** About 250 pages. Indexing one of the rare texts that are ten times as long would take a second. */
const SEARCH_TEXT_MAX = 500_000;

/** The texts that the list and the search need from a body. */
export interface BodyTexts {
  snippet: string;
  searchText: string;
}

export const extractBodyTexts = ({ text, html }: Pick<MessageBody, "text" | "html">): BodyTexts => ({
  snippet: bodySnippet({ text, html }),
  searchText: bodyText({ text, html }).slice(0, SEARCH_TEXT_MAX),
});
