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
  private readonly clippingBoxes: Box[] = [];
  /** Of these, only the browser knows which part is cut off. */
  private readonly clippedShapes: Element[] = [];
  /** What sticks out of these can be scrolled into view. */
  private readonly scrollBoxes: Element[] = [];

  constructor({ body }: Document, contrast: TextContrast) {
    for (const element of body.querySelectorAll("*")) {
      const { position, overflow, clipPath, clip } = getComputedStyle(element);
      const toBox = () => ({ element, place: element.getBoundingClientRect() });
      if (position !== "static" && contrast.isPainted(element)) this.covers.push(toBox());
      if (clipPath !== "none" || clip !== "auto") this.clippedShapes.push(element);
      if (/auto|scroll/.test(overflow) && hasScrollBar(element)) this.scrollBoxes.push(element);
      // Pictures always cut off what sticks out of them, which is nothing.
      else if (overflow !== "visible" && element.localName !== "img") this.clippingBoxes.push(toBox());
    }
  }

  /** Whether an element's content at a place may be covered or cut off, wholly or in part. */
  mayHide(element: Element, place: DOMRect): boolean {
    return (
      this.clippedShapes.some((shape) => shape.contains(element)) ||
      this.clippingBoxesAround(element).some((box) => !isWithin(place, box.place)) ||
      this.covers.some((cover) => !cover.element.contains(element) && overlap(place, cover.place))
    );
  }

  /** Whether an element's content at a place is certainly cut off. */
  cutsOff(element: Element, place: DOMRect): boolean {
    return this.clippingBoxesAround(element).some((box) => !overlap(place, box.place));
  }

  private clippingBoxesAround(element: Element): Box[] {
    if (this.scrollBoxes.some((box) => box.contains(element))) return [];
    return this.clippingBoxes.filter((box) => box.element.contains(element));
  }
}
