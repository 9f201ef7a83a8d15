import type { TextContrast } from "./textContrast";
import { HEIGHT_MIN_PX } from "./visibleWords";

/** Letters can stick out of their element a little. */
const TOLERANCE_PX = 3;
/** Nobody scrolls in a lower box. */
const SCROLL_BOX_MIN_PX = 16;

interface Box {
  element: Element;
  place: DOMRect;
}

const isWithin = (inner: DOMRect, outer: DOMRect) =>
  inner.left >= outer.left - TOLERANCE_PX &&
  inner.top >= outer.top - TOLERANCE_PX &&
  inner.right <= outer.right + TOLERANCE_PX &&
  inner.bottom <= outer.bottom + TOLERANCE_PX;

const overlap = (a: DOMRect, b: DOMRect) =>
  a.left < b.right && a.right > b.left && a.top < b.bottom && a.bottom > b.top;

const hasScrollBar = ({ scrollWidth, clientWidth, scrollHeight, clientHeight }: Element) =>
  clientHeight >= SCROLL_BOX_MIN_PX && (scrollWidth > clientWidth || scrollHeight > clientHeight);

/** Finds the texts that may be covered, cut off or unreadable. All others can certainly be seen. */
export function findSuspiciousTexts(
  doc: Document,
  places: ReadonlyMap<Text, DOMRect>,
  contrast: TextContrast,
): Text[] {
  const covers: Box[] = [];
  const edges: Box[] = [];
  const scrollBoxes: Element[] = [];
  for (const element of doc.body.querySelectorAll("*")) {
    const { position, overflow, clipPath, clip } = getComputedStyle(element);
    const box = { element, place: element.getBoundingClientRect() };
    if (position !== "static" && contrast.isPainted(element)) covers.push(box);
    if (clipPath !== "none" || clip !== "auto") edges.push({ element, place: new DOMRect() });
    else if (/auto|scroll/.test(overflow) && hasScrollBar(element)) scrollBoxes.push(element);
    else if (overflow !== "visible") edges.push(box);
  }
  const isSuspicious = (element: Element, place: DOMRect): boolean => {
    if (place.left < 0 || place.top < 0 || place.width < 1 || place.height < HEIGHT_MIN_PX) return true;
    if (!element.checkVisibility({ visibilityProperty: true })) return true;
    if (!contrast.standsOut(element, element)) return true;
    if (covers.some((cover) => !cover.element.contains(element) && overlap(place, cover.place))) return true;
    // What can be scrolled into view isn't cut off.
    if (scrollBoxes.some((box) => box.contains(element))) return false;
    return edges.some((edge) => edge.element.contains(element) && !isWithin(place, edge.place));
  };
  return [...places]
    .filter(([text, place]) => isSuspicious(text.parentElement!, place))
    .map(([text]) => text);
}
