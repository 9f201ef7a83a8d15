import type { Editor } from "@tiptap/core";
import DOMPurify from "dompurify";
import { escapeHtml } from "../../common/escapeHtml";
import { type ComposeOperation, OpFailure, RPC_ERRORS } from "../plugins/pluginBridge";
import type { OpenDraft } from "./OpenDraft";

/** Does to the draft what a plug-in asks for. */
export function runOperation(draft: OpenDraft, editor: Editor, operation: ComposeOperation): null {
  const insert = (html: string) => void editor.chain().focus().insertContent(html).run();
  const { attachments } = draft.current;
  const existing = (index: number) => {
    if (index in attachments) return index;
    throw new OpFailure(RPC_ERRORS.INVALID_PARAMS, "no attachment at that index");
  };
  switch (operation.kind) {
    case "compose.insertText":
      insert(operation.text.split(/\r?\n/).map(escapeHtml).join("<br>"));
      break;
    case "compose.insertHtml":
      insert(DOMPurify.sanitize(operation.html, { USE_PROFILES: { html: true } }));
      break;
    case "compose.setSubject":
      draft.patch({ subject: operation.subject });
      break;
    case "compose.addAttachment":
      draft.patch({ attachments: [...attachments, operation.attachment] });
      break;
    case "compose.removeAttachment":
      draft.patch({ attachments: attachments.toSpliced(existing(operation.index), 1) });
      break;
    case "compose.replaceAttachment":
      draft.patch({ attachments: attachments.with(existing(operation.index), operation.attachment) });
      break;
  }
  return null;
}
