import type { Editor } from "@tiptap/core";
import { hasUserContent } from "./hasUserContent";

/**
 * Puts the cursor at the end, in a new paragraph if the message ends with a table or similar. In an empty
 * letter, the cursor goes above the signature.
 */
export function focusEnd(editor: Editor): void {
  // The toolkit's own `focus` also acts a moment later, and would take the keys from a dialog that has opened.
  editor.view.focus();
  const { doc } = editor.state;
  if (!hasUserContent(doc)) {
    editor.commands.setTextSelection(0);
    return;
  }
  const chain = editor.chain();
  if (doc.lastChild?.type.name !== "paragraph")
    chain.insertContentAt(doc.content.size, { type: "paragraph" });
  chain.setTextSelection(Infinity).scrollIntoView().run();
}
