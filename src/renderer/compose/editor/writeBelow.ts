import type { Editor } from "@tiptap/core";
import { isWritten } from "./isWritten";

/** On a line of its own, since what ends the message can be a table. A new letter begins above its signature. */
export function writeBelow(editor: Editor): void {
  // The toolkit's own commands focus a moment later, and the first letters typed would be lost.
  editor.view.focus();
  const { doc } = editor.state;
  if (!isWritten(doc)) {
    editor.commands.focus("start");
    return;
  }
  const chain = editor.chain();
  if (doc.lastChild?.type.name !== "paragraph")
    chain.insertContentAt(doc.content.size, { type: "paragraph" });
  chain.focus("end").run();
}
