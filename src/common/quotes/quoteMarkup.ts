import { attrs, classList, type HtmlDoc, type HtmlElement } from "../html/parseHtml";
import { htmlLines } from "../html/visibleText";
import { headerBlockAt } from "./lines";

/** The classes, ids and borders by which mail programs mark earlier mail. */

const CONTAINER_CLASSES = new Set([
  "gmail_quote",
  "gmail_quote_container",
  "yahoo_quoted",
  "protonmail_quote",
  "zm47-quote",
  "moz-forward-container",
  "ms-outlook-mobile-reference-message",
]);
const CONTAINER_IDS = new Set(["mail-editor-reference-message-container"]);
const HEADER_IDS = new Set(["divrplyfwdmsg", "appendonsend"]);
const HEADER_CLASS = "moz-cite-prefix";

const BORDERED_ELEMENTS_MAX = 50;
const BORDERED_CHARS_MAX = 800;

export interface QuoteMarker {
  /** Whether the element contains the earlier mail, or only the header lines above it. */
  kind: "container" | "header";
  el: number;
}

/** The first element that mail programs mark as earlier mail. */
export function findMarker(doc: HtmlDoc): QuoteMarker | undefined {
  const holdsGmailQuote = gmailQuoteFinder(doc);
  let borderedCount = 0;
  for (const [el, element] of doc.els.entries()) {
    if (element.hidden || element.attrStart === element.attrEnd) continue;
    const attributes = attrs(doc, el);
    if (classList(attributes).includes("gmail_extra")) {
      if (holdsGmailQuote(el)) continue;
      return { kind: "container", el };
    }
    const kind = kindOf(element, attributes);
    if (kind) return { kind, el };
    if (borderedCount < BORDERED_ELEMENTS_MAX && hasTopBorder(element, attributes)) {
      borderedCount++;
      if (holdsHeaderBlock(doc, element)) return { kind: "header", el };
    }
  }
  return undefined;
}

export function isQuoteLike(doc: HtmlDoc, el: number): boolean {
  const element = doc.els[el];
  if (!element) return false;
  if (element.name === "blockquote") return true;
  return element.attrStart !== element.attrEnd && isContainer(attrs(doc, el));
}

function kindOf(element: HtmlElement, attributes: Map<string, string>): QuoteMarker["kind"] | null {
  const isCited = element.name === "blockquote" && attributes.get("type")?.toLowerCase() === "cite";
  if (isCited || isContainer(attributes)) return "container";
  const isHeader = HEADER_IDS.has(idOf(attributes)) || classList(attributes).includes(HEADER_CLASS);
  return isHeader ? "header" : null;
}

const idOf = (attributes: Map<string, string>) => attributes.get("id")?.toLowerCase() ?? "";

function isContainer(attributes: Map<string, string>): boolean {
  return (
    CONTAINER_IDS.has(idOf(attributes)) ||
    classList(attributes).some((name) => CONTAINER_CLASSES.has(name) || name.endsWith("yahoo_quoted"))
  );
}

/** Returns a function that says whether an element contains a Gmail quote. It visits each element only once. */
function gmailQuoteFinder(doc: HtmlDoc): (el: number) => boolean {
  const { els } = doc;
  const isQuote = (el: number) => classList(attrs(doc, el)).includes("gmail_quote");
  let next = -1;
  return (el) => {
    if (next <= el) {
      next = el + 1;
      while (next < els.length && !isQuote(next)) next++;
    }
    return (els[next]?.start ?? Number.POSITIVE_INFINITY) < els[el]!.end;
  };
}

function hasTopBorder(element: HtmlElement, attributes: Map<string, string>): boolean {
  if (element.name !== "div" && element.name !== "p") return false;
  const style = attributes.get("style")?.toLowerCase().replace(/\s+/g, "") ?? "";
  return (
    style.includes("border-top:") && !style.includes("border-top:none") && !style.includes("border-top:0")
  );
}

function holdsHeaderBlock(doc: HtmlDoc, { openEnd, closeStart }: HtmlElement): boolean {
  const lines = htmlLines(doc, openEnd, closeStart, BORDERED_CHARS_MAX).map((line) => line.text);
  return lines.some((_, i) => headerBlockAt(lines, i) >= 0);
}
