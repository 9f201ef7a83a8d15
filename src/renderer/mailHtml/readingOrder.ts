import { type Box, toBox } from "./boxes";
import type { OffscreenMail } from "./mailFrames";
import type { Unseen } from "./seenText";

/**
 * Floats, positions, grids and margins can show text in another order than the mail has it, and a letter that quotes the
 * mail keeps none of them. So the quote gets the order in which the reader shows the text.
 */

/** Boxes of neighbouring words can overlap this much. */
const TOLERANCE_PX = 2;
/** Text is compared with this many of its neighbours before it, which bounds the work in a huge mail. */
const NEIGHBOURS_MAX = 200;
const RIGHT_TO_LEFT = /[\p{Script=Arabic}\p{Script=Hebrew}\p{Script=Syriac}\p{Script=Thaana}]/u;

interface Line {
  box: Box;
  /** Whether its text may run from right to left, so that its place on the line tells nothing. */
  mayRunLeft: boolean;
}

/** A child of an element, with the lines of its visible text. */
interface Passage {
  node: ChildNode;
  lines: Line[];
}

export interface ReadingOrder {
  /** The children of an element that hold text, as the mail has them and as the reader shows them. */
  changes: { before: Passage[]; after: Passage[] }[];
  /** Where styles decide the direction. The editor reads it only from attributes. */
  directions: Map<HTMLElement, string>;
  /** Text that is shown amid the words of something else. No order of the quote could say the same. */
  misplaced: ChildNode[];
}

/** Compares a mail with the places that its text has in the frame, which shows a copy. */
export function findReadingOrder(
  mail: HTMLElement,
  { doc, view }: OffscreenMail,
  { texts }: Unseen,
): ReadingOrder {
  const order: ReadingOrder = { changes: [], directions: new Map(), misplaced: [] };
  const range = doc.createRange();
  const linesOf = (text: Text, copy: Node, isRtl: boolean): Line[] => {
    const seen = texts.get(text) ?? text.data;
    if (!seen.trim()) return [];
    range.selectNodeContents(copy);
    const mayRunLeft = RIGHT_TO_LEFT.test(seen) || (isRtl && !/\p{L}/u.test(seen));
    return Array.from(range.getClientRects(), (rect) => ({ box: toBox(rect), mayRunLeft }));
  };
  const visit = (element: HTMLElement, copy: HTMLElement, around: string): Line[] => {
    const { direction } = view.getComputedStyle(copy);
    if (direction !== around) order.directions.set(element, direction);
    const isRtl = direction === "rtl";
    const before = Array.from(element.childNodes, (node, at): Passage => {
      const shown = copy.childNodes[at]!;
      if (node instanceof Text) return { node, lines: linesOf(node, shown, isRtl) };
      const hasOrder = node instanceof HTMLElement && !node.matches("style, img, rt, rp");
      return { node, lines: hasOrder ? visit(node, shown as HTMLElement, direction) : [] };
    }).filter(({ lines }) => lines.length > 0);
    // The editor's tables always run from left to right.
    const isRow = element.localName === "tr";
    const after = sortAsShown(before, isRow);
    if (after.some((passage, at) => passage !== before[at])) order.changes.push({ before, after });
    order.misplaced.push(...findMisplaced(after, isRow));
    return after.flatMap(({ lines }) => lines);
  };
  visit(mail, doc.body, "ltr");
  return order;
}

export function applyReadingOrder({ changes, directions, misplaced }: ReadingOrder): void {
  for (const [element, direction] of directions) element.dir = direction;
  for (const { before, after } of changes) {
    const places = before.map(({ node }) => {
      const place = node.ownerDocument!.createComment("");
      node.replaceWith(place);
      return place;
    });
    for (const [at, { node }] of after.entries()) places[at]!.replaceWith(node);
  }
  for (const node of misplaced) node.remove();
}

const isSameLine = (a: Box, b: Box) =>
  Math.min(a.bottom, b.bottom) - Math.max(a.top, b.top) >= Math.min(a.bottom - a.top, b.bottom - b.top) / 2;

const isLeftOf = (a: Line, b: Line, isRow: boolean) =>
  isSameLine(a.box, b.box) &&
  a.box.right <= b.box.left + TOLERANCE_PX &&
  (isRow || !(a.mayRunLeft || b.mayRunLeft));

const isAbove = ({ box: a }: Line, { box: b }: Line) =>
  a.bottom <= b.top + TOLERANCE_PX && a.left < b.right && a.right > b.left;

function sortAsShown(passages: readonly Passage[], isRow: boolean): Passage[] {
  const sorted: Passage[] = [];
  for (const passage of passages) {
    const [first] = passage.lines as [Line];
    const from = Math.max(0, sorted.length - NEIGHBOURS_MAX);
    const next = sorted
      .slice(from)
      .findIndex(({ lines: [other] }) => isLeftOf(first, other!, isRow) || isAbove(first, other!));
    sorted.splice(next < 0 ? sorted.length : from + next, 0, passage);
  }
  return sorted;
}

function findMisplaced(passages: readonly Passage[], isRow: boolean): ChildNode[] {
  return passages
    .filter(({ lines: [first] }, at) =>
      passages
        .slice(Math.max(0, at - NEIGHBOURS_MAX), at)
        .some(({ lines }) => lines.some((line) => isLeftOf(first!, line, isRow))),
    )
    .map(({ node }) => node);
}
