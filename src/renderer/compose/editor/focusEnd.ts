import type { Editor } from "@tiptap/core";
import { hasUserContent } from "./hasUserContent";

/**
 * Puts the cursor at the end, in a new paragraph if the message ends with a table or similar. In an empty
 * letter, the cursor goes above the signature.
 */
export function focusEnd(editor: Editor): void {
  // The toolkit's own commands focus a moment later, and the first letters typed would be lost.
  editor.view.focus();
  const { doc } = editor.state;
  if (!hasUserContent(doc)) {
    editor.commands.focus("start");
    return;
  }
  const chain = editor.chain();
  if (doc.lastChild?.type.name !== "paragraph")
    chain.insertContentAt(doc.content.size, { type: "paragraph" });
  chain.focus("end").run();
}
