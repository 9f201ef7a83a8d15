import type { Editor } from "@tiptap/core";
import { DOMParser } from "@tiptap/pm/model";
import { NodeSelection } from "@tiptap/pm/state";
import { isWritten } from "./isWritten";
import { readHtml } from "./readHtml";

/** Puts HTML in at the cursor, read as a browser reads it: line ends in it are no lines unless its style says so. */
export function insertHtml(editor: Editor, html: string): void {
  const { content } = DOMParser.fromSchema(editor.schema).parseSlice(readHtml(html));
  const { selection, doc } = editor.state;
  const isOnSignature = selection instanceof NodeSelection && selection.node.type.name === "nuveloSignature";
  // It stays, and a new letter begins above it.
  const place = isOnSignature ? (isWritten(doc) ? selection.to : 0) : selection;
  editor.chain().focus().insertContentAt(place, content).run();
}
