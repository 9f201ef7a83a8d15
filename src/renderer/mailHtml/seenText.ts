import type { OffscreenMail } from "./mailFrames";
import { isDrawn, Sight } from "./sight";

/** Finds out what the reader of a mail doesn't see of it, and removes that. */

/** An invisible copy of the letters, for which only the flags of some regions have a use. */
const TAG_CHARACTERS = /(?<!\u{1F3F4}[\u{E0000}-\u{E007F}]*)[\u{E0000}-\u{E007F}]+/gu;

export interface Unseen {
  /** What remains of each text that is hidden, wholly or in part. */
  texts: Map<Text, string>;
  /** Hidden pictures, and elements that aren't drawn at all. */
  elements: HTMLElement[];
  /** Whether the search took too long. What wasn't reached counts as unseen. */
  isCutShort: boolean;
}

/**
 * Finds what the reader doesn't see of a mail whose copy is in the frame. `shown` has what is known already, and so needs
 * no copy.
 */
export function findUnseen(
  mail: HTMLElement,
  frame: OffscreenMail,
  shown: ReadonlyMap<Text, string>,
): Unseen {
  showSidewaysOverflow(frame.doc);
  const sight = new Sight(frame.doc);
  const unseen = compare(
    mail,
    frame,
    (copy, text) => shown.get(text) ?? sight.seenWords(copy),
    (picture) => sight.isPictureSeen(picture),
  );
  return { ...unseen, isCutShort: sight.isTimeUp };
}

/** The same without a look at places and colours: only what is switched off. */
export const findUndrawn = (mail: HTMLElement, frame: OffscreenMail): Unseen =>
  compare(mail, frame, (copy) => (isDrawn(copy.parentElement!) ? copy.data : ""), isDrawn);

function compare(
  mail: HTMLElement,
  { doc }: OffscreenMail,
  readText: (copy: Text, text: Text) => string,
  isPictureSeen: (copy: Element) => boolean,
): Unseen {
  const unseen: Unseen = { texts: new Map(), elements: [], isCutShort: false };
  const visit = (parent: Node, copy: Node) => {
    for (const [at, node] of parent.childNodes.entries()) {
      const shown = copy.childNodes[at]!;
      if (node instanceof Text) {
        const rest = readText(shown as Text, node).replace(TAG_CHARACTERS, "");
        if (rest !== node.data) unseen.texts.set(node, rest);
      } else if (node instanceof HTMLElement && node.localName !== "style") {
        const isPicture = node.localName === "img";
        if (!(isPicture ? isPictureSeen : isDrawn)(shown as Element)) unseen.elements.push(node);
        if (!isPicture) visit(node, shown);
      }
    }
  };
  visit(mail, doc.body);
  return unseen;
}

export function removeUnseen({ texts, elements }: Unseen): void {
  for (const [text, rest] of texts) {
    text.data = rest.trim() && rest;
    if (!text.data) removeEmptied(text.parentElement!);
  }
  for (const element of elements) {
    const { parentElement } = element;
    if (element.localName !== "img") removeIfEmpty(element);
    else {
      element.remove();
      removeEmptied(parentElement);
    }
  }
}

const CELLS = "body, td, th, tr, tbody, table";

/** An element that only held hidden text would leave an empty line. */
function removeEmptied(element: Element | null): void {
  if (element && !element.matches(CELLS)) removeIfEmpty(element);
}

function removeIfEmpty(element: Element): void {
  if (element.textContent.trim() || element.querySelector("img")) return;
  const parent = element.parentElement;
  element.remove();
  removeEmptied(parent);
}

/** A long line of code or a wide table can have a scroll bar of its own. Returns a function that restores it. */
export function showSidewaysOverflow({ body, defaultView }: Document): () => void {
  const changed: { element: HTMLElement; style: string | null }[] = [];
  for (const element of body.querySelectorAll<HTMLElement>("*")) {
    if (element.scrollWidth <= element.clientWidth || element.scrollHeight > element.clientHeight) continue;
    if (/auto|scroll/.test(defaultView!.getComputedStyle(element).overflowX)) {
      changed.push({ element, style: element.getAttribute("style") });
      element.style.setProperty("overflow", "visible", "important");
    }
  }
  return () => {
    for (const { element, style } of changed) {
      if (style === null) element.removeAttribute("style");
      else element.setAttribute("style", style);
    }
  };
}
