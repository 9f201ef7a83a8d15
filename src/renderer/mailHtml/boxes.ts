/** The browser's own rectangles are slow to read, and some code compares each one with many others. */
export interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

export const toBox = ({ left, top, right, bottom }: DOMRect): Box => ({ left, top, right, bottom });

export const joinBoxes = (a: Box, b: Box): Box => ({
  left: Math.min(a.left, b.left),
  top: Math.min(a.top, b.top),
  right: Math.max(a.right, b.right),
  bottom: Math.max(a.bottom, b.bottom),
});
