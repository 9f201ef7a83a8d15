import HardBreak from "@tiptap/extension-hard-break";

const BLOCK =
  /^(?:address|article|blockquote|center|div|d[dlt]|h[1-6]|hr|li|ol|p|pre|section|table|td|th|tr|ul)$/;
const isBlock = (node: Node | null) => node instanceof Element && BLOCK.test(node.localName);

/** Whether the break's line is empty on this side of it. */
function isFree(br: HTMLElement, side: "previousSibling" | "nextSibling"): boolean {
  let node: Node = br;
  while (true) {
    const next = node[side];
    if (next instanceof Text && next.data.trim() === "") node = next;
    else if (next) return isBlock(next);
    else if (!node.parentNode || isBlock(node.parentNode)) return true;
    else node = node.parentNode;
  }
}

const isEmptyLine = (br: HTMLElement) =>
  isFree(br, "previousSibling") && isFree(br, "nextSibling") && !br.closest("p, h1, h2, h3, h4, h5, h6, pre");

/** Mail programs write an empty line as a break alone in a block; a break that ends its block adds no line. */
export const LineBreak = HardBreak.extend({
  parseHTML: () => [
    { tag: "br", node: "paragraph", getAttrs: (br) => (isEmptyLine(br) ? null : false) },
    { tag: "br", ignore: true, getAttrs: (br) => (isFree(br, "nextSibling") ? null : false) },
    { tag: "br" },
  ],
});
