import type { TextContrast } from "./textContrast";

/** Anything lower can't be read. */
export const HEIGHT_MIN_PX = 4;

/** Where to look at a word, as parts of its width and height. */
const POINTS = [
  [0.5, 0.5],
  [0.1, 0.25],
  [0.9, 0.75],
] as const;

/** Looks at texts word by word, and returns what can be seen of each. In doubt, a word can. */
export function readVisibleWords(
  doc: Document,
  texts: readonly Text[],
  contrast: TextContrast,
): Map<Text, string> {
  // The browser finds only elements, so each text gets one.
  const wrapped = texts.map((text) => ({ text, element: wrap(text) }));
  const visible = wrapped.map(({ text, element }): [Text, string] => {
    const isSeenAt = (x: number, y: number) => {
      const stack = elementsAt(doc, x, y);
      const at = stack.indexOf(element);
      if (at < 0 || stack.slice(0, at).some((above) => contrast.isOpaque(above))) return false;
      return contrast.standsOut(
        element,
        stack.slice(at + 1).find((each) => contrast.isPainted(each)) ?? doc.body,
      );
    };
    const words = text.data.replace(/\S+/g, (word, at: number) => {
      const places = placesOf(text, at, at + word.length);
      const isSeen = places.some(({ left, top, width, height }) =>
        POINTS.some(([across, down]) => isSeenAt(left + width * across, top + height * down)),
      );
      return isSeen ? word : "";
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

/** Where a part of a text is on the page. Each line of it has a place of its own. */
function placesOf(text: Text, start: number, end: number): DOMRect[] {
  const doc = text.ownerDocument;
  const range = doc.createRange();
  range.setStart(text, start);
  range.setEnd(text, end);
  return [...range.getClientRects()]
    .filter(({ width, height }) => width >= 1 && height >= HEIGHT_MIN_PX)
    .map(({ left, top, width, height }) => new DOMRect(left + doc.defaultView!.scrollX, top, width, height));
}

/** The elements at a point of the page, from top to bottom. The browser finds only what is in the window. */
function elementsAt(doc: Document, x: number, y: number): Element[] {
  const view = doc.defaultView!;
  view.scrollTo({ left: Math.floor(x / view.innerWidth) * view.innerWidth, behavior: "instant" });
  return doc.elementsFromPoint(x - view.scrollX, y);
}
