import { type Box, joinBoxes } from "./boxes";

/** Borders of neighbouring cells can overlap this much. */
const TOLERANCE_PX = 2;
/** Narrower shadows hide no text. */
const WIDE_SHADOW_PX = 5;

/** Corners with a larger radius can cut off text. */
const ROUND_PX = 20;

const hasBackground = ({ backgroundColor, backgroundImage }: CSSStyleDeclaration) =>
  backgroundColor !== "rgba(0, 0, 0, 0)" || backgroundImage !== "none";

/** Letters rarely fill the height of their line, and narrow lines overlap a little. */
function shrink({ left, top, right, bottom, height }: DOMRect): Box {
  return { left, right, top: top + height / 4, bottom: bottom - height / 4 };
}

/** Whether each box lies beside or below the ones before it, as in text. */
function areApart(boxes: readonly Box[]): boolean {
  let above = Number.NEGATIVE_INFINITY;
  let row: Box | null = null;
  for (const box of boxes) {
    if (row && box.top >= row.bottom - TOLERANCE_PX) {
      above = row.bottom;
      row = null;
    }
    const isBeside = !row || box.left >= row.right - TOLERANCE_PX || box.right <= row.left + TOLERANCE_PX;
    if (!isBeside || box.top < above - TOLERANCE_PX) return false;
    row = row ? joinBoxes(row, box) : box;
  }
  return true;
}

/** The offsets, blur and spread of a solid shadow. */
const SOLID_SHADOW = /rgb\([^)]*\) (-?[\d.]+)px (-?[\d.]+)px [\d.]+px (-?[\d.]+)px( inset)?/g;

/** How far solid shadows reach beyond their element; null if they are too narrow to hide text. */
function shadowReach(boxShadow: string): number | null {
  const shadows = [...boxShadow.matchAll(SOLID_SHADOW)].map(([, x, y, spread, inset]) => {
    const size = Math.max(Math.abs(Number(x)), Math.abs(Number(y))) + Number(spread);
    return { size, reach: inset ? 0 : size };
  });
  const wide = shadows.filter(({ size }) => size >= WIDE_SHADOW_PX);
  return wide.length > 0 ? Math.max(...wide.map(({ reach }) => reach)) : null;
}

interface Collisions {
  /** The elements in which something lies over something else, or is cut off. */
  elements: ReadonlySet<Element>;
  /** The places that wide shadows can cover. The browser doesn't tell what lies under them. */
  shadows: ReadonlyMap<Element, Box>;
}

/** Finds the texts that may be covered or cut off. All others have a place of their own. */
export function findCollisions(body: HTMLElement, view: Window): Collisions {
  const collisions = new Set<Element>();
  const shadows = new Map<Element, Box>();
  const range = body.ownerDocument.createRange();
  const measure = (element: Element): Box[] => {
    const inner = Array.from(element.childNodes, (node) => {
      if (node.nodeType === Node.ELEMENT_NODE)
        return node.nodeName === "STYLE" ? [] : measure(node as Element);
      if (node.nodeType !== Node.TEXT_NODE || !node.nodeValue!.trim()) return [];
      range.selectNodeContents(node);
      return Array.from(range.getClientRects(), shrink);
    }).flat();
    const style = view.getComputedStyle(element);
    const { display, overflowX, overflowY, boxShadow, zIndex } = style;
    if (!areApart(inner) || zIndex.startsWith("-")) collisions.add(element);
    if (display === "none" || display === "contents") return inner;
    // The lines of a text that begins in one line and ends in another are no rectangle.
    if (display === "inline" && inner.length > 0) {
      return hasBackground(style) ? Array.from(element.getClientRects(), shrink) : inner;
    }
    const own = element.getBoundingClientRect();
    const shadow = boxShadow === "none" || zIndex.startsWith("-") ? null : shadowReach(boxShadow);
    if (shadow !== null) {
      const { left, top, right, bottom } = own;
      const shaded = {
        left: left - shadow,
        top: top - shadow,
        right: right + shadow,
        bottom: bottom + shadow,
      };
      shadows.set(element, shaded);
      return [inner.reduce(joinBoxes, shaded)];
    }
    const whole = inner.reduce<Box>(joinBoxes, own);
    const sticksOut =
      whole.left < own.left - TOLERANCE_PX ||
      whole.top < own.top - TOLERANCE_PX ||
      whole.right > own.right + TOLERANCE_PX ||
      whole.bottom > own.bottom + TOLERANCE_PX;
    if (overflowX === "visible" && overflowY === "visible") {
      // Such text isn't on the element's own background.
      if (sticksOut && hasBackground(style)) collisions.add(element);
      return [whole];
    }
    const isRound = (style.borderRadius.match(/[\d.]+/g) ?? []).some((radius) => Number(radius) > ROUND_PX);
    if (sticksOut || isRound) collisions.add(element);
    return [own];
  };
  measure(body);
  return { elements: collisions, shadows };
}
