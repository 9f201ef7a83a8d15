import { type HtmlDoc, T } from "./parseHtml";
import { decodeCharacterReferences } from "./readableText";

/** The visible text of a parsed mail, with offsets into its source. */

export interface HtmlLine {
  text: string;
  /** Offset of the line's first readable text, -1 when it has none. */
  start: number;
  end: number;
  /** Index of the token that `start` is in, -1 when there is none. */
  tok: number;
}

/** The elements that end a line of text. */
export const BLOCK = new Set(
  "address article aside blockquote body br center dd details dialog dir div dl dt fieldset figcaption figure footer form h1 h2 h3 h4 h5 h6 header hr html li main menu nav ol p pre section summary table tbody td tfoot th thead tr ul caption".split(
    " ",
  ),
);

function firstFrom(list: readonly { start: number }[], pos: number): number {
  let low = 0;
  let high = list.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if ((list[middle]?.start ?? 0) < pos) low = middle + 1;
    else high = middle;
  }
  return low;
}

/** Index of the first token that starts at or after `pos`. */
function tokAt(doc: HtmlDoc, pos: number): number {
  return firstFrom(doc.toks, pos);
}

/** Index of the first element that starts at or after `pos`. */
export function elAt(doc: HtmlDoc, pos: number): number {
  return firstFrom(doc.els, pos);
}

/** Whether anything visible starts in [a, b). */
export function hasVisible(doc: HtmlDoc, a: number, b: number): boolean {
  if (b <= a) return false;
  return (doc.visCount[tokAt(doc, b)] ?? 0) > (doc.visCount[tokAt(doc, a)] ?? 0);
}

const emptyLine = (): HtmlLine => ({ text: "", start: -1, end: -1, tok: -1 });

/** Adds a token's text up to `b`, with entities decoded. Blank text doesn't change the line's `start` and `end`. */
function addText(line: HtmlLine, doc: HtmlDoc, index: number, b: number): number {
  const { start, end, visible } = doc.toks[index]!;
  const text = decodeCharacterReferences(doc.src.slice(start, Math.min(end, b))).replace(/[\r\n]+/g, " ");
  line.text += text;
  if (visible) {
    if (line.start < 0) Object.assign(line, { start, tok: index });
    line.end = end;
  }
  return text.length;
}

/** The visible text of [a, b), one line for each stretch between block elements. */
export function htmlLines(
  doc: HtmlDoc,
  a: number,
  b: number,
  maxChars = Number.POSITIVE_INFINITY,
): HtmlLine[] {
  const lines: HtmlLine[] = [];
  let line = emptyLine();
  const endLine = () => {
    line.text = line.text.replace(/[ \t\u00a0]{2,}|[\t\u00a0]/g, " ").trim();
    if (line.text) lines.push(line);
    line = emptyLine();
  };

  let chars = 0;
  const end = tokAt(doc, b);
  for (let i = tokAt(doc, a); i < end && chars <= maxChars; i++) {
    const { t, el: index } = doc.toks[i]!;
    const el = doc.els[index];
    if (t !== T.Text) {
      if (el && BLOCK.has(el.name)) endLine();
    } else if (!el?.hidden) {
      chars += addText(line, doc, i, b);
    }
  }
  endLine();
  return lines;
}

/** The same lines as one text. */
export function htmlText(doc: HtmlDoc, a: number, b: number, maxChars = 400_000): string {
  return htmlLines(doc, a, b, maxChars)
    .map((line) => line.text)
    .join("\n");
}
