/** The position of a floating panel: beside an element, or at a point on the page. */
export type Anchor = Element | { x: number; y: number };

export interface Placement {
  side?: "bottom" | "top" | "right";
  align?: "start" | "end" | "center";
  gap?: number;
}

const EDGE = 8;

function anchorBox(anchor: Anchor): DOMRect {
  return anchor instanceof Element ? anchor.getBoundingClientRect() : new DOMRect(anchor.x, anchor.y, 0, 0);
}

/** The open menus and popovers, the topmost last. */
export const listOpenPanels = () => [...document.querySelectorAll("[data-floating]")];

/** A menu that was opened from inside this panel belongs to it. */
export function isNestedPanel(panel: Element, target: Node): boolean {
  const open = listOpenPanels();
  return open.slice(open.indexOf(panel) + 1).some((nested) => nested.contains(target));
}

const clamp = (value: number, size: number, room: number) =>
  Math.max(EDGE, Math.min(value, room - size - EDGE));

/** The top left corner that keeps a panel of this size beside its anchor and inside the window. */
export function positionPanel(
  anchor: Anchor,
  { width, height }: { width: number; height: number },
  { side = "bottom", align = "start", gap = 4 }: Placement = {},
): { left: number; top: number } {
  const box = anchorBox(anchor);
  if (side === "right") {
    const fits = box.right + gap + width <= window.innerWidth - EDGE;
    return {
      left: clamp(fits ? box.right + gap : box.left - gap - width, width, window.innerWidth),
      top: clamp(box.top, height, window.innerHeight),
    };
  }
  const left = {
    start: box.left,
    end: box.right - width,
    center: box.left + (box.width - width) / 2,
  }[align];
  const below = box.bottom + gap;
  const above = box.top - gap - height;
  const fitsBelow = below + height <= window.innerHeight - EDGE;
  const top = side === "top" ? (above >= EDGE ? above : below) : fitsBelow || above < EDGE ? below : above;
  return { left: clamp(left, width, window.innerWidth), top: clamp(top, height, window.innerHeight) };
}
