import type { Editor } from "@tiptap/core";
import { t } from "../i18n/t";
import { askText } from "../ui/ask";
import { linkTarget } from "./editor/webLink";

const NOTHING_YET = "https://";

/** Asks for the target of the link at the cursor, or of a new one. */
export async function editLink(editor: Editor): Promise<void> {
  const before: string | undefined = editor.getAttributes("link").href;
  const typed = (await askText(t("compose.linkUrl"), before || NOTHING_YET))?.trim();
  if (typed === undefined) return;
  const chain = editor.chain().focus();
  if (!typed || typed === NOTHING_YET) {
    chain.extendMarkRange("link").unsetLink().run();
    return;
  }
  const href = linkTarget(typed);
  if (editor.state.selection.empty && !editor.isActive("link")) {
    chain
      .insertContent([
        { type: "text", text: typed, marks: [{ type: "link", attrs: { href } }] },
        { type: "text", text: " " },
      ])
      .run();
  } else chain.extendMarkRange("link").setLink({ href }).run();
}
