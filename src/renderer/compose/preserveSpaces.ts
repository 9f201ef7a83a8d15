import { SIGNATURE_MARKER } from "../../common/signatures";

const NBSP = "\u00a0";
const TAB = " ".repeat(4);
const INLINE = new Set("a b code em font i s span strong sub sup u".split(" "));

/** Code shows every space anyway, and a signature stays as it was designed. */
const isFixed = (element: Element) => element.closest(`pre, [${SIGNATURE_MARKER}]`) !== null;

/**
 * Preserves typed spaces. The editor shows every space, but HTML drops those at the start of a line and
 * collapses a run of them into one.
 */
export function preserveSpaces(body: HTMLElement): void {
  const walker = body.ownerDocument.createTreeWalker(body, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT);
  let isNextSpaceLost = true;
  const keep = (blanks: string) => {
    const kept = isNextSpaceLost ? NBSP.repeat(blanks.length) : ` ${NBSP.repeat(blanks.length - 1)}`;
    isNextSpaceLost = true;
    return kept;
  };
  while (walker.nextNode()) {
    const node = walker.currentNode;
    if (node instanceof Element) {
      if (!INLINE.has(node.localName)) isNextSpaceLost = node.localName !== "img";
    } else if (node instanceof Text && !isFixed(node.parentElement!)) {
      node.data = node.data.replaceAll("\t", TAB).replace(/ +|[^ ]+/g, (run) => {
        if (run.startsWith(" ")) return keep(run);
        isNextSpaceLost = false;
        return run;
      });
    }
  }
}
