import { attrs, type HtmlDoc, parseHtml } from "../../common/html/parseHtml";
import { htmlLines } from "../../common/html/visibleText";

const ZERO = String.raw`0(?:\.0+)?(?:px|pt|em|rem|%)?\s*(?:!|;|$)`;
const HIDING_STYLE = new RegExp(
  String.raw`(?:^|;)\s*(?:display\s*:\s*none|visibility\s*:\s*hidden|(?:opacity|font-size|max-height|max-width)\s*:\s*${ZERO}|color\s*:\s*transparent)`,
  "i",
);
const WHITE = /(?:^|;)\s*color\s*:\s*(?:white|#fff(?:fff)?|rgba?\(\s*255\s*,\s*255\s*,\s*255\b)/i;

/**
 * The text of a mail without the parts that its markup hides from the reader. A sender could hide
 * instructions for the model there, and the answer would pass for what the mail says. White text counts as
 * hidden unless it has a background. Quotes are marked as in plain mail.
 */
export function shownText(html: string): string {
  const doc = parseHtml(html);
  const isOnColour: boolean[] = [];
  const isQuote: boolean[] = [];
  // `els` lists the elements in document order, so each parent comes before its children.
  for (const [at, element] of doc.els.entries()) {
    const { style, hasColour, isHidden } = appearanceOf(doc, at);
    isOnColour[at] = hasColour || (isOnColour[element.parent] ?? false);
    isQuote[at] = element.name === "blockquote" || (isQuote[element.parent] ?? false);
    const isWhiteOnWhite = WHITE.test(style) && !isOnColour[at];
    const isInHidden = doc.els[element.parent]?.hidden ?? false;
    element.hidden ||= isInHidden || isHidden || HIDING_STYLE.test(style) || isWhiteOnWhite;
  }
  // `tok` is the index of a line's first token, and `el` that of the element around it.
  return htmlLines(doc, 0, html.length)
    .map(({ text, tok }) => (isQuote[doc.toks[tok]?.el ?? -1] ? `> ${text}` : text))
    .join("\n");
}

function appearanceOf(doc: HtmlDoc, at: number) {
  const { attrStart, attrEnd } = doc.els[at]!;
  if (attrStart === attrEnd) return { style: "", hasColour: false, isHidden: false };
  const given = attrs(doc, at);
  const style = given.get("style") ?? "";
  const hasColour = given.has("bgcolor") || given.has("background") || /background/i.test(style);
  return { style, hasColour, isHidden: given.has("hidden") };
}
