import { type Editor, Extension } from "@tiptap/core";
import { Selection } from "@tiptap/pm/state";
import { focusEnd } from "./focusEnd";
import { NORMAL_SIZE_PX, sizePx, stepSize } from "./formats";

interface ShortcutCallbacks {
  onLink: () => void;
  onSend: () => void;
}

const stepTextSize = (editor: Editor, direction: 1 | -1) => {
  const current = sizePx(editor.getAttributes("textStyle").fontSize) ?? NORMAL_SIZE_PX;
  return editor
    .chain()
    .focus()
    .setFontSize(`${stepSize(current, direction)}px`)
    .run();
};

/**
 * The browser can't put the cursor below a table or a quote that ends the message, or above a signature. The user would
 * write into the quote, or replace what is selected.
 */
function goToEnd(editor: Editor): boolean {
  const { doc } = editor.state;
  const last = doc.lastChild!;
  if (["table", "blockquote"].includes(last.type.name)) focusEnd(editor);
  else if (last.isAtom) {
    const { to } = Selection.near(doc.resolve(doc.content.size - last.nodeSize), -1);
    editor.chain().setTextSelection(to).scrollIntoView().run();
  } else return false;
  return true;
}

/** Below a table that ends the message or stands above the signature, Arrow Down needs a new line to go to. */
function addLineBelowTable(editor: Editor): boolean {
  const { state, view } = editor;
  const { $head, empty } = state.selection;
  const parents = Array.from({ length: $head.depth }, (_, depth) => depth).slice(1);
  const isInLastRow =
    parents.some((depth) => $head.node(depth).type.name === "table") &&
    parents.every((depth) => {
      const { type, childCount } = $head.node(depth);
      return type.name === "tableRow" || $head.index(depth) === childCount - 1;
    });
  if (!empty || !isInLastRow || !view.endOfTextblock("down")) return false;
  const below = $head.after(1);
  const next = state.doc.nodeAt(below);
  if (next && !next.isAtom) return false;
  return editor
    .chain()
    .insertContentAt(below, { type: "paragraph" })
    .setTextSelection(below + 1)
    .run();
}

/** The shortcuts of webmail programs. Keyboards report some of them as either of the key's characters. */
export const GmailShortcuts = Extension.create<ShortcutCallbacks>({
  name: "gmailShortcuts",
  priority: 1000,
  addOptions: () => ({ onLink: () => {}, onSend: () => {} }),

  addKeyboardShortcuts() {
    const { editor, options } = this;
    const always = (act: () => void) => () => {
      act();
      return true;
    };
    return {
      "Mod-Shift-9": () => editor.commands.toggleBlockquote(),
      "Mod-k": always(() => options.onLink()),
      "Mod-\\": () => editor.commands.clearFormatting(),
      "Mod-]": () => editor.commands.indent(),
      "Mod-[": () => editor.commands.outdent(),
      "Alt-Shift-5": () => editor.commands.toggleStrike(),
      "Mod-Shift-=": () => stepTextSize(editor, 1),
      "Mod-Shift-+": () => stepTextSize(editor, 1),
      "Mod-Shift--": () => stepTextSize(editor, -1),
      "Mod-Shift-_": () => stepTextSize(editor, -1),
      ArrowDown: () => addLineBelowTable(editor),
      "Mod-End": () => goToEnd(editor),
      "Mod-Enter": always(() => options.onSend()),
    };
  },
});
