import type { TextContrast } from "./textContrast";

/** Anything lower can't be read. */
export const HEIGHT_MIN_PX = 4;

/** The ends and the middle of a line or a word. */
function pointsOf({ left, top, width, height }: DOMRect): [x: number, y: number][] {
  const inset = Math.min(2, width / 2);
  return [
    [left + inset, top + height * 0.25],
    [left + width / 2, top + height / 2],
    [left + width - inset, top + height * 0.75],
  ];
}

/** Looks closely at some texts, and returns what can be seen of each. In doubt, a word can. */
export function readVisibleWords(
  doc: Document,
  texts: readonly Text[],
  contrast: TextContrast,
): Map<Text, string> {
  const view = doc.defaultView!;
  const range = doc.createRange();
  /** Where a part of a text is on the page. Each line of it has a place of its own. */
  const placesOf = (text: Text, start = 0, end = text.length) => {
    range.setStart(text, start);
    range.setEnd(text, end);
    return [...range.getClientRects()]
      .filter(({ width, height }) => width >= 1 && height >= HEIGHT_MIN_PX)
      .map(({ left, top, width, height }) => new DOMRect(left + view.scrollX, top, width, height));
  };
  // The browser finds only elements, so each text gets one.
  const wrapped = texts.map((text) => ({ text, element: wrap(text) }));
  const visible = wrapped.map(({ text, element }): [Text, string] => {
    const isSeenAt = ([x, y]: [number, number]) => {
      const stack = elementsAt(doc, x, y);
      const at = stack.indexOf(element);
      if (at < 0 || stack.slice(0, at).some((above) => contrast.isOpaque(above))) return false;
      // The text can also lie over an element that isn't around it, such as a picture.
      const ground = stack.slice(at + 1).find((below) => contrast.isPainted(below));
      return contrast.standsOut(element) || contrast.standsOut(element, ground ?? doc.body);
    };
    const lines = placesOf(text).map((line) => pointsOf(line).map(isSeenAt));
    if (lines.length === 0) return [text, ""];
    // The spaces around hidden words keep others apart.
    if (!lines.flat().includes(true)) return [text, text.data.replace(/\S(?:.*\S)?/s, "")];
    if (!lines.flat().includes(false)) return [text, text.data];
    const words = text.data.replace(/\S+/g, (word, at: number) => {
      const places = placesOf(text, at, at + word.length);
      return places.flatMap(pointsOf).some(isSeenAt) ? word : "";
    });
    return [text, words];
  });
  for (const { text, element } of wrapped) element.replaceWith(text);
  return new Map(visible);
}

function wrap(text: Text): HTMLElement {
  const element = text.ownerDocument.createElement("nuvelo-text");
  text.replaceWith(element);
  element.append(text);
  return element;
}

/** The elements at a point of the page, from top to bottom. The browser finds only what is in the window. */
function elementsAt(doc: Document, x: number, y: number): Element[] {
  const view = doc.defaultView!;
  const left = Math.floor(x / view.innerWidth) * view.innerWidth;
  if (view.scrollX !== left) view.scrollTo({ left, behavior: "instant" });
  return doc.elementsFromPoint(x - view.scrollX, y);
}
