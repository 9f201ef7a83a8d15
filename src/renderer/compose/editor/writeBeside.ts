import { Extension } from "@tiptap/core";
import { Fragment } from "@tiptap/pm/model";
import { type EditorState, NodeSelection, Plugin, TextSelection, type Transaction } from "@tiptap/pm/state";
import type { EditorView } from "@tiptap/pm/view";
import { answerInQuote, answerOnEmptyLine } from "./answerInQuote";
import { hasUserContent } from "./hasUserContent";
import { deleteAcross } from "./quotedLines";

/**
 * Moves the cursor behind a selected picture, to a new line below a selected signature, or out of a quoted mail's empty
 * line. Deletes a selection that spans two people's words. Null if there is none of these. With `addsLines`, the cursor
 * leaves the quoted mail from any line.
 */
function moveBeside(state: EditorState, addsLines = false): Transaction | null {
  const { selection, schema, doc, tr } = state;
  if (!(selection instanceof NodeSelection))
    return deleteAcross(state) ?? (addsLines ? answerInQuote(state) : answerOnEmptyLine(state));
  if (!selection.node.isAtom) return null;
  if (selection.node.isInline) return tr.setSelection(TextSelection.create(doc, selection.to));
  // In an empty letter, the text goes above the signature.
  const isNew = !hasUserContent(doc) && doc.firstChild?.isTextblock;
  if (!isNew) tr.insert(selection.to, schema.nodes.paragraph!.create());
  return tr.setSelection(TextSelection.create(tr.doc, isNew ? 1 : selection.to + 1)).scrollIntoView();
}

/** Only prepares the place: what the user writes or pastes then goes there. */
function leaveObject({ state, dispatch }: EditorView, addsLines?: boolean): false {
  const beside = moveBeside(state, addsLines);
  if (beside) dispatch(beside);
  return false;
}

declare module "@tiptap/core" {
  interface Commands<ReturnType> {
    writeBeside: {
      /**
       * Call before inserting anything, so that a selected picture or signature isn't replaced. With `addsLines`, what
       * follows has lines of its own, which go outside a quoted mail.
       */
      leaveObject: (addsLines?: boolean) => ReturnType;
    };
  }
}

/** Writing and inserting never replace a selected picture or signature. Only the commands to delete and cut remove it. */
export const WriteBeside = Extension.create({
  name: "writeBeside",

  addCommands: () => ({
    leaveObject:
      (addsLines) =>
      ({ state }) => {
        moveBeside(state, addsLines);
        return true;
      },
    // Overrides the toolkit's command, which all tools use.
    insertContent:
      (content, options) =>
      ({ chain }) =>
        chain()
          .leaveObject(content instanceof Fragment && content.firstChild?.isBlock)
          .command(({ tr: { selection }, commands }) => commands.insertContentAt(selection, content, options))
          .run(),
  }),

  addKeyboardShortcuts: () => ({
    // Beside a selected signature, the toolkit opens a line by itself.
    Enter: ({ editor: { state, view } }) =>
      !state.selection.empty && state.selection.$from.parent.inlineContent && leaveObject(view),
  }),

  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        handlePaste: (view, _, { content }) =>
          leaveObject(view, content.textBetween(0, content.size, "\n").includes("\n")),
        // A key, an input method, and an emoji from the desktop's own picker each begin with another event.
        handleDOMEvents: {
          keypress: (view) => leaveObject(view),
          compositionstart: (view) => leaveObject(view),
          beforeinput: (view, { inputType }) => inputType.startsWith("insert") && leaveObject(view),
        },
      },
    }),
  ],
});
