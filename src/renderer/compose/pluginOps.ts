import type { Editor } from "@tiptap/core";
import DOMPurify from "dompurify";
import { useEffect } from "react";
import { escapeHtml } from "../../common/escapeHtml";
import { type ComposeOperation, OpFailure, pluginBridge, RPC_ERRORS } from "../plugins/pluginBridge";
import type { OpenDraft } from "./OpenDraft";

/** Does to the draft what a plug-in asks for. */
export function runOperation(openDraft: OpenDraft, editor: Editor, operation: ComposeOperation): null {
  const insert = (html: string) => void editor.chain().focus().insertContent(html).run();
  const { attachments } = openDraft.current;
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
      openDraft.patch({ subject: operation.subject });
      break;
    case "compose.addAttachment":
      openDraft.patch({ attachments: [...attachments, operation.attachment] });
      break;
    case "compose.removeAttachment":
      openDraft.patch({ attachments: attachments.toSpliced(existing(operation.index), 1) });
      break;
    case "compose.replaceAttachment":
      openDraft.patch({ attachments: attachments.with(existing(operation.index), operation.attachment) });
      break;
  }
  return null;
}

/** Lets plug-ins work on the draft for as long as its window is open. */
export function usePluginOperations(openDraft: OpenDraft, editor: Editor): void {
  const { id } = openDraft.current;
  useEffect(
    () => pluginBridge.registerComposer(id, (operation) => runOperation(openDraft, editor, operation)),
    [id, openDraft, editor],
  );
}
