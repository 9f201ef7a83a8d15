import type { Editor } from "@tiptap/core";
import HardBreak from "@tiptap/extension-hard-break";
import { TextSelection } from "@tiptap/pm/state";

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

/**
 * Enter beside a line break in a quote replaces the break with an empty paragraph, from which further presses
 * leave the quote. Otherwise nobody could answer between lines that are separated by breaks.
 */
function openQuotedLine(editor: Editor): boolean {
  const { selection, tr } = editor.state;
  if (!(selection instanceof TextSelection) || !selection.$cursor) return false;
  if (!editor.isActive("blockquote") || editor.isActive("listItem")) return false;
  const { pos, nodeBefore, nodeAfter } = selection.$cursor;
  const [endsLine, startsLine] = [nodeAfter, nodeBefore].map((node) => node?.type.name === "hardBreak");
  if (!endsLine && !startsLine) return false;
  const start = startsLine ? pos - 1 : pos;
  tr.delete(start, endsLine ? pos + 1 : pos)
    .split(start)
    .split(start);
  const [emptyLine, nextLine] = [start + 2, start + 4];
  tr.setSelection(TextSelection.create(tr.doc, endsLine ? emptyLine : nextLine));
  editor.view.dispatch(tr.scrollIntoView());
  return true;
}

/** Mail programs write an empty line as a break alone in a block; a break that ends its block adds no line. */
export const LineBreak = HardBreak.extend({
  parseHTML: () => [
    { tag: "br", node: "paragraph", getAttrs: (br) => (isEmptyLine(br) ? null : false) },
    { tag: "br", ignore: true, getAttrs: (br) => (isFree(br, "nextSibling") ? null : false) },
    { tag: "br" },
  ],
  addKeyboardShortcuts() {
    return { ...this.parent?.(), Enter: () => openQuotedLine(this.editor) };
  },
});
