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

/** The elements that can hide text, although it has a size and a colour. */
interface HidingElements {
  /** These can lie over other text. */
  covers: Box[];
  /** These cut off what sticks out of them. */
  windows: Box[];
  /** What sticks out of these can be scrolled into view. */
  scrollBoxes: Element[];
}

function findHidingElements({ body }: Document, contrast: TextContrast): HidingElements {
  const found: HidingElements = { covers: [], windows: [], scrollBoxes: [] };
  for (const element of body.querySelectorAll("*")) {
    const { position, overflow, clipPath, clip } = getComputedStyle(element);
    const toBox = () => ({ element, place: element.getBoundingClientRect() });
    if (position !== "static" && contrast.isPainted(element)) found.covers.push(toBox());
    if (/auto|scroll/.test(overflow) && hasScrollBar(element)) found.scrollBoxes.push(element);
    else if (overflow !== "visible") found.windows.push(toBox());
    // Only the browser knows what these leave.
    if (clipPath !== "none" || clip !== "auto") found.windows.push({ element, place: new DOMRect() });
  }
  return found;
}

const hasScrollBar = ({ scrollWidth, clientWidth, scrollHeight, clientHeight }: Element) =>
  clientHeight >= SCROLL_BOX_MIN_PX && (scrollWidth > clientWidth || scrollHeight > clientHeight);

const overlap = (a: DOMRect, b: DOMRect) =>
  a.left < b.right && a.right > b.left && a.top < b.bottom && a.bottom > b.top;

const isWithin = (inner: DOMRect, outer: DOMRect) =>
  inner.left >= outer.left - TOLERANCE_PX &&
  inner.top >= outer.top - TOLERANCE_PX &&
  inner.right <= outer.right + TOLERANCE_PX &&
  inner.bottom <= outer.bottom + TOLERANCE_PX;

/** Finds the texts that may be invisible, covered or cut off. All others can certainly be seen. */
export function findSuspiciousTexts(
  doc: Document,
  places: ReadonlyMap<Text, DOMRect>,
  contrast: TextContrast,
): Text[] {
  const { covers, windows, scrollBoxes } = findHidingElements(doc, contrast);
  const isSuspicious = (element: Element, place: DOMRect): boolean =>
    place.left < 0 ||
    place.top < 0 ||
    place.width < 1 ||
    place.height < HEIGHT_MIN_PX ||
    !element.checkVisibility({ visibilityProperty: true }) ||
    !contrast.standsOut(element, element) ||
    covers.some((cover) => !cover.element.contains(element) && overlap(place, cover.place)) ||
    (!scrollBoxes.some((box) => box.contains(element)) &&
      windows.some((window) => window.element.contains(element) && !isWithin(place, window.place)));
  const suspicious = [...places].filter(([text, place]) => isSuspicious(text.parentElement!, place));
  return suspicious.map(([text]) => text);
}
