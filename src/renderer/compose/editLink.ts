import type { Editor } from "@tiptap/core";
import { t } from "../i18n/t";
import { askText } from "../ui/ask";
import { linkTarget } from "./editor/webLink";

const URL_PREFILL = "https://";

/** Asks for the target of the link at the cursor, or of a new one. */
export async function editLink(editor: Editor): Promise<void> {
  const before: string | undefined = editor.getAttributes("link").href;
  const typedUrl = (await askText(t("compose.linkUrl"), before || URL_PREFILL))?.trim();
  if (typedUrl === undefined) return;
  const chain = editor.chain().focus();
  if (!typedUrl || typedUrl === URL_PREFILL) {
    chain.extendMarkRange("link").unsetLink().run();
    return;
  }
  const href = linkTarget(typedUrl);
  if (editor.state.selection.empty && !editor.isActive("link")) {
    chain
      .insertContent([
        { type: "text", text: typedUrl, marks: [{ type: "link", attrs: { href } }] },
        { type: "text", text: " " },
      ])
      .run();
  } else chain.extendMarkRange("link").setLink({ href }).run();
}
