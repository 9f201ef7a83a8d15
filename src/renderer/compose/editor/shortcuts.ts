import { type Editor, Extension } from "@tiptap/core";
import { NORMAL_SIZE_PX, sizePx, stepSize } from "./formats";
import { writeBelow } from "./writeBelow";

interface ComposeKeys {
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

/** The browser can't put the cursor below a table that ends the message, and would move it above instead. */
function goBelowTable(editor: Editor): boolean {
  const endsInTable = editor.state.doc.lastChild?.type.name === "table";
  if (endsInTable) writeBelow(editor);
  return endsInTable;
}

/** The shortcuts of webmail programs. Keyboards report some of them as either of the key's characters. */
export const GmailShortcuts = Extension.create<ComposeKeys>({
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
      "Mod-End": () => goBelowTable(editor),
      "Mod-Enter": always(() => options.onSend()),
    };
  },
});
