import type { TextContrast } from "./textContrast";

/** Letters can stick out of their element a little. */
const TOLERANCE_PX = 3;
/** Nobody scrolls in a lower box. */
const SCROLL_BOX_MIN_PX = 16;

interface Box {
  element: Element;
  place: DOMRect;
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

/** The elements of a page that can hide what has a size and a colour. */
export class HidingElements {
  /** These can lie over others. */
  private readonly covers: Box[] = [];
  /** These cut off what sticks out of them. */
  private readonly windows: Box[] = [];
  /** What sticks out of these can be scrolled into view. */
  private readonly scrollBoxes: Element[] = [];

  constructor({ body }: Document, contrast: TextContrast) {
    for (const element of body.querySelectorAll("*")) {
      const { position, overflow, clipPath, clip } = getComputedStyle(element);
      const toBox = () => ({ element, place: element.getBoundingClientRect() });
      if (position !== "static" && contrast.isPainted(element)) this.covers.push(toBox());
      if (/auto|scroll/.test(overflow) && hasScrollBar(element)) this.scrollBoxes.push(element);
      else if (overflow !== "visible" && element.localName !== "img") this.windows.push(toBox());
      // Only the browser knows what these leave.
      if (clipPath !== "none" || clip !== "auto") this.windows.push({ element, place: new DOMRect() });
    }
  }

  /** Whether an element's content at a place may be covered or cut off, wholly or in part. */
  mayHide(element: Element, place: DOMRect): boolean {
    const isCut = () => this.windowsAround(element).some((window) => !isWithin(place, window.place));
    return (
      isCut() || this.covers.some((cover) => !cover.element.contains(element) && overlap(place, cover.place))
    );
  }

  /** Whether an element's content at a place is wholly cut off. */
  cutOff(element: Element, place: DOMRect): boolean {
    return this.windowsAround(element).some((window) => !overlap(place, window.place));
  }

  private windowsAround(element: Element): Box[] {
    if (this.scrollBoxes.some((box) => box.contains(element))) return [];
    return this.windows.filter((window) => window.element.contains(element));
  }
}
