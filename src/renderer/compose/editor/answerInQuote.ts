import { type Editor, Extension, isNodeActive } from "@tiptap/core";
import { closeHistory } from "@tiptap/pm/history";
import type { Node } from "@tiptap/pm/model";
import { type EditorState, type Selection, TextSelection, type Transaction } from "@tiptap/pm/state";
import { headsQuote } from "../../../common/quotes/lines";

/** Whether a block belongs to a quoted mail, which stands below a line such as "On … wrote:". */
const isBelowHeading = (doc: Node, index: number) =>
  doc.children.slice(0, index).some(({ firstChild }) => headsQuote(firstChild?.textContent ?? ""));

const isBreak = (node: Node | null) => node?.type.name === "hardBreak";

/** Where Enter in a quote has put the cursor, until it moves. */
const newLines = new WeakSet<Selection>();

/**
 * Begins a line outside the quote, for an answer between the lines of a quoted mail. It would otherwise look like the
 * other person's text. Null if the cursor isn't in a quoted mail.
 */
function answerInQuote(state: EditorState): Transaction | null {
  const { selection, doc, schema, tr } = state;
  if (!(selection instanceof TextSelection) || !selection.$cursor) return null;
  if (!isNodeActive(state, "blockquote") || isNodeActive(state, "table")) return null;
  const { $cursor } = selection;
  const { pos, depth, nodeBefore, nodeAfter } = $cursor;
  if (!isBelowHeading(doc, $cursor.index(0))) return null;
  const list = isNodeActive(state, "listItem") ? $cursor.node(-2) : null;
  // An item can't begin with the rest of a list in it.
  if (list && ($cursor.node(-1).childCount > 1 || $cursor.node(-3).type.name !== "blockquote")) return null;
  const at = isBreak(nodeBefore) ? pos - 1 : pos;
  tr.delete(at, isBreak(nodeAfter) ? pos + 1 : pos);
  const { parent, parentOffset } = tr.doc.resolve(at);
  const isSplit = parentOffset < parent.content.size;
  if (isSplit) tr.split(at);
  const isLineAbove = parentOffset > 0;
  const line = isLineAbove ? tr.doc.resolve(at).after() : at - 1;
  tr.replaceWith(line, isLineAbove ? line : line + 2, schema.nodes.paragraph!.create());
  tr.setSelection(TextSelection.create(tr.doc, line + 1));
  tr.lift(tr.selection.$from.blockRange()!, 0);
  // The items below keep their numbers.
  const next = $cursor.index(-2) + (isSplit ? 0 : 1);
  if (list?.type.name === "orderedList" && next < list.childCount)
    tr.setNodeAttribute(tr.selection.$from.after() + depth - 3, "start", list.attrs.start + next);
  return closeHistory(tr).scrollIntoView();
}

/** The same for text on an empty line of the quote, which many mail programs write as a space. */
export function answerOnEmptyLine(state: EditorState): Transaction | null {
  const { parent, nodeBefore, nodeAfter } = state.selection.$from;
  const isEnd = (node: Node | null) => !node || isBreak(node);
  const isEmpty = !parent.textContent.trim() || (isEnd(nodeBefore) && isEnd(nodeAfter));
  return isEmpty ? answerInQuote(state) : null;
}

function onEnter({ state, view }: Editor): boolean {
  const answer = answerInQuote(state);
  if (!answer) return false;
  view.dispatch(answer);
  newLines.add(view.state.selection);
  return true;
}

/**
 * Backspace right after that Enter undoes it, and later it joins the line to the quote's last one. Below a nested quote or a
 * list, the toolkit would only move the line into the quote and out again.
 */
function takeBackAnswer({ state: { doc, selection }, commands }: Editor): boolean {
  if (newLines.has(selection)) return commands.undo();
  const { $from } = selection;
  const isBelowQuote = $from.depth === 1 && doc.maybeChild($from.index(0) - 1)?.type.name === "blockquote";
  return isBelowQuote && commands.joinTextblockBackward();
}

export const AnswerInQuote = Extension.create({
  name: "answerInQuote",
  addKeyboardShortcuts: () => ({
    Enter: ({ editor }) => onEnter(editor),
    Backspace: ({ editor }) => takeBackAnswer(editor),
  }),
});
