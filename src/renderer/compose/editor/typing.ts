import type { EditorOptions } from "@tiptap/core";

/**
 * The automatic formatting allowed for typed and pasted text: lists, quotes and links. The toolkit's other
 * rules would strip asterisks, underscores and hashes from the user's text.
 */
export const TYPING_RULES: Pick<EditorOptions, "enableInputRules" | "enablePasteRules"> = {
  enableInputRules: ["bulletList", "orderedList", "blockquote"],
  enablePasteRules: ["link"],
};
