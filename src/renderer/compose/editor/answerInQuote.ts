import { type Editor, Extension } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { TextSelection } from "@tiptap/pm/state";
import { headsQuote } from "../../../common/quotes/lines";

/** Whether a block belongs to a quoted mail, which stands below a line such as "On … wrote:". */
const isBelowHeading = (doc: Node, index: number) =>
  doc.children.slice(0, index).some(({ firstChild }) => headsQuote(firstChild?.textContent ?? ""));

/**
 * Enter in a quoted mail begins a line outside the quote. An answer between the quoted lines would otherwise look like the
 * other person's text.
 */
function answerInQuote(editor: Editor): boolean {
  const { selection, doc, schema, tr } = editor.state;
  if (!(selection instanceof TextSelection) || !selection.$cursor) return false;
  if (!editor.isActive("blockquote") || editor.isActive("listItem") || editor.isActive("table")) return false;
  const { pos, nodeBefore, nodeAfter } = selection.$cursor;
  if (!isBelowHeading(doc, selection.$cursor.index(0))) return false;
  const isBreak = (node: Node | null) => node?.type.name === "hardBreak";
  const at = isBreak(nodeBefore) ? pos - 1 : pos;
  tr.delete(at, isBreak(nodeAfter) ? pos + 1 : pos);
  const { parent, parentOffset } = tr.doc.resolve(at);
  if (parentOffset < parent.content.size) tr.split(at);
  const isLineAbove = parentOffset > 0;
  const line = isLineAbove ? tr.doc.resolve(at).after() : at - 1;
  tr.replaceWith(line, isLineAbove ? line : line + 2, schema.nodes.paragraph!.create());
  tr.setSelection(TextSelection.create(tr.doc, line + 1));
  tr.lift(tr.selection.$from.blockRange()!, 0);
  editor.view.dispatch(tr.scrollIntoView());
  return true;
}

export const AnswerInQuote = Extension.create({
  name: "answerInQuote",
  addKeyboardShortcuts: () => ({ Enter: ({ editor }) => answerInQuote(editor) }),
});
