import type { TextContrast } from "./textContrast";

/** Anything lower can't be read. */
export const HEIGHT_MIN_PX = 4;

type Point = readonly [x: number, y: number];

/** Looks closely at some texts of a page, and returns what can be seen of each. In doubt, a word can. */
export function readVisibleWords(
  doc: Document,
  texts: readonly Text[],
  contrast: TextContrast,
): Map<Text, string> {
  // The browser finds only elements, so each text gets one.
  for (const text of texts) {
    const element = doc.createElement("nuvelo-text");
    text.replaceWith(element);
    element.append(text);
  }
  const range = doc.createRange();
  const words = new Map(texts.map((text) => [text, visibleWordsOf(text, range, contrast)]));
  for (const text of texts) text.parentElement!.replaceWith(text);
  return words;
}

function visibleWordsOf(text: Text, range: Range, contrast: TextContrast): string {
  const isSeen = (point: Point) => isSeenAt(text.parentElement!, point, contrast);
  const lines = placesOf(range, text, 0, text.length);
  if (lines.length === 0) return "";
  const points = lines.flatMap(pointsOf).map(isSeen);
  if (!points.includes(false)) return text.data;
  // The spaces around hidden words keep others apart.
  if (!points.includes(true)) return text.data.replace(/\S(?:.*\S)?/s, "");
  return text.data.replace(/\S+/g, (word, at: number) =>
    placesOf(range, text, at, at + word.length)
      .flatMap(pointsOf)
      .some(isSeen)
      ? word
      : "",
  );
}

/** Where a part of a text is on the page. Each line of it has a place of its own. */
function placesOf(range: Range, text: Text, start: number, end: number): DOMRect[] {
  range.setStart(text, start);
  range.setEnd(text, end);
  const { scrollX } = text.ownerDocument.defaultView!;
  return [...range.getClientRects()]
    .filter(({ width, height }) => width >= 1 && height >= HEIGHT_MIN_PX)
    .map(({ left, top, width, height }) => new DOMRect(left + scrollX, top, width, height));
}

/** The ends and the middle of a line or a word. */
function pointsOf({ left, top, width, height }: DOMRect): Point[] {
  const inset = Math.min(2, width / 2);
  return [
    [left + inset, top + height * 0.25],
    [left + width / 2, top + height / 2],
    [left + width - inset, top + height * 0.75],
  ];
}

function isSeenAt(element: Element, point: Point, contrast: TextContrast): boolean {
  const doc = element.ownerDocument;
  const stack = elementsAt(doc, point);
  const at = stack.indexOf(element);
  if (at < 0 || stack.slice(0, at).some((above) => contrast.isOpaque(above))) return false;
  // The text can lie over an element that isn't around it, such as a picture.
  const ground = stack.slice(at + 1).find((below) => contrast.isPainted(below));
  return contrast.standsOut(element) || contrast.standsOut(element, ground ?? doc.body);
}

/** The elements at a point of the page, from top to bottom. The browser finds only what is in the window. */
function elementsAt(doc: Document, [x, y]: Point): Element[] {
  const view = doc.defaultView!;
  const left = Math.floor(x / view.innerWidth) * view.innerWidth;
  if (view.scrollX !== left) view.scrollTo({ left, behavior: "instant" });
  return doc.elementsFromPoint(x - view.scrollX, y);
}
