import { type Box, joinBoxes, toBox } from "./boxes";
import type { OffscreenMail } from "./mailFrames";
import type { Unseen } from "./seenText";

/**
 * Floats, positions, grids and margins can show text in another order than the mail has it, and a letter that quotes the
 * mail keeps none of them. So text that clearly comes first in the reader is quoted first. Columns stay as they are.
 */

/** Boxes of neighbouring words can overlap this much. */
const TOLERANCE_PX = 2;
const RIGHT_TO_LEFT = /(?!\u061c)[\p{Script=Arabic}\p{Script=Hebrew}\p{Script=Syriac}\p{Script=Thaana}]/u;

interface Line {
  box: Box;
  /** Whether its text may run from right to left, so that its place on the line tells nothing. */
  mayRunLeft: boolean;
}

/** A child of an element, with the lines of its visible text. */
interface Passage {
  node: ChildNode;
  lines: Line[];
  box: Box;
}

export interface ReadingOrder {
  /** The children of an element that hold text, as the mail has them and as the reader shows them. */
  changes: { before: Passage[]; after: Passage[] }[];
  /** Text without letters of such a script that still runs from right to left, because of what is around it. */
  reversed: Text[];
  /** Elements whose direction the editor wouldn't know. */
  directions: { element: HTMLElement; direction: string; isInline: boolean }[];
}

/** Compares a mail with the places that its text has in the frame, which shows a copy. */
export function findReadingOrder(
  mail: HTMLElement,
  { doc, view }: OffscreenMail,
  { texts }: Unseen,
): ReadingOrder {
  const order: ReadingOrder = { changes: [], reversed: [], directions: [] };
  const range = doc.createRange();
  const linesOf = (text: Text, copy: Node, isRtl: boolean): Line[] => {
    const seen = texts.get(text) ?? text.data;
    if (!seen.trim()) return [];
    range.selectNodeContents(copy);
    const mayRunLeft = isRtl || RIGHT_TO_LEFT.test(seen);
    const boxes = Array.from(range.getClientRects(), toBox);
    const isSplit = boxes.some((box, at) => at > 0 && isSameLine(box, boxes[at - 1]!));
    if (isSplit && !mayRunLeft && runsLeft(copy, range)) order.reversed.push(text);
    return boxes.map((box) => ({ box, mayRunLeft }));
  };
  const visit = (element: HTMLElement, copy: HTMLElement, around: string): Line[] => {
    const { direction, display, unicodeBidi } = view.getComputedStyle(copy);
    const isInline = display.startsWith("inline");
    // Within a line, a style alone changes nothing.
    if (direction !== around && !(isInline && unicodeBidi === "normal")) {
      order.directions.push({ element, direction, isInline });
    }
    const before: Passage[] = [];
    for (const [at, node] of element.childNodes.entries()) {
      const shown = copy.childNodes[at]!;
      const hasOrder = node instanceof HTMLElement && !node.matches("style, img, rt, rp");
      const nested = hasOrder ? visit(node, shown as HTMLElement, direction) : [];
      const lines = node instanceof Text ? linesOf(node, shown, direction === "rtl") : nested;
      if (lines.length > 0) before.push({ node, lines, box: lines.map(({ box }) => box).reduce(joinBoxes) });
    }
    // The cells of a table follow its direction, whatever their text.
    const isRtlRow = direction === "rtl" && element.localName === "tr";
    const after = isRtlRow ? before : sortAsShown(before);
    if (after.some((passage, at) => passage !== before[at])) order.changes.push({ before, after });
    return after.flatMap(({ lines }) => lines);
  };
  visit(mail, doc.body, "ltr");
  return order;
}

/** Whether the last letter is on the left of the first one. */
function runsLeft(copy: Node, range: Range): boolean {
  const { length } = copy.nodeValue!.trimEnd();
  const [first, last] = [copy.nodeValue!.search(/\S/), length - 1].map((at) => {
    range.setStart(copy, at);
    range.setEnd(copy, at + 1);
    return toBox(range.getBoundingClientRect());
  }) as [Box, Box];
  return isSameLine(first, last) && last.left < first.left;
}

const isSameLine = (a: Box, b: Box) =>
  Math.min(a.bottom, b.bottom) - Math.max(a.top, b.top) >= Math.min(a.bottom - a.top, b.bottom - b.top) / 2;

const isOneLine = ({ lines: [first, ...rest] }: Passage) =>
  rest.every(({ box }) => isSameLine(box, first!.box));

function precedes(a: Passage, b: Passage): boolean {
  if (a.box.bottom <= b.box.top + TOLERANCE_PX) return a.box.left < b.box.right && a.box.right > b.box.left;
  if (a.box.right > b.box.left + TOLERANCE_PX || !isSameLine(a.box, b.box)) return false;
  return isOneLine(a) && isOneLine(b) && ![...a.lines, ...b.lines].some(({ mayRunLeft }) => mayRunLeft);
}

/** Only neighbours change places, so that nothing jumps over text that it follows. */
function sortAsShown(passages: readonly Passage[]): Passage[] {
  const sorted: Passage[] = [];
  for (const passage of passages) {
    let at = sorted.length;
    while (at > 0 && precedes(passage, sorted[at - 1]!)) at--;
    sorted.splice(at, 0, passage);
  }
  return sorted;
}

/** Invisible characters that keep the order of the letters between them. */
const ISOLATES = { ltr: "\u2066", rtl: "\u2067", end: "\u2069" };

/** Whether the letters themselves don't tell the direction, as in a phone number. */
const needsDirection = (text: string, direction: string) =>
  /\d/.test(text) && !(direction === "rtl" ? RIGHT_TO_LEFT : /\p{L}/u).test(text);

export function applyReadingOrder({ changes, reversed, directions }: ReadingOrder): void {
  for (const { element, direction, isInline } of directions) {
    if (!isInline) element.dir = direction;
    else if (needsDirection(element.textContent, direction) && !element.closest("a")) {
      element.prepend(ISOLATES[direction as "ltr" | "rtl"]);
      element.append(ISOLATES.end);
    }
  }
  for (const text of reversed) text.data = ISOLATES.rtl + text.data + ISOLATES.end;
  for (const { before, after } of changes) {
    const places = before.map(({ node }) => {
      const place = node.ownerDocument!.createComment("");
      node.replaceWith(place);
      return place;
    });
    for (const [at, { node }] of after.entries()) places[at]!.replaceWith(node);
  }
}
