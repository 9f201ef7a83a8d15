/** The browser's own rectangles are slow to read, and some code compares each one with many others. */
export interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

export const toBox = ({ left, top, right, bottom }: DOMRect): Box => ({ left, top, right, bottom });
