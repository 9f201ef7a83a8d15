import { isRightToLeft, RIGHT_TO_LEFT } from "../../common/textToHtml";
import { addStyle } from "./preserveSpaces";

const LINES = ":is(p, h1, h2, h3, h4, h5, h6):not([dir], li *)";

/** The direction that an element or something around it was given. */
export const givenDirection = (element: Element) =>
  element.closest<HTMLElement>('[dir="rtl" i], [dir="ltr" i]')?.dir;

export const directionOfText = ({ textContent }: Element) => (isRightToLeft(textContent) ? "rtl" : "ltr");

/** Writes down the directions that the editor shows, since many mail programs don't find them out by themselves. */
export function resolveDirections(body: HTMLElement): void {
  // What follows a line break has a direction of its own.
  for (const block of body.querySelectorAll(`${LINES}:has(br)`)) {
    if (RIGHT_TO_LEFT.test(block.textContent)) addStyle(block, "unicode-bidi:plaintext");
  }
  for (const block of body.querySelectorAll<HTMLElement>(`${LINES}, [dir="auto"]`)) {
    block.removeAttribute("dir");
    const direction = directionOfText(block);
    if (direction !== (givenDirection(block) ?? "ltr")) block.dir = direction;
  }
}
