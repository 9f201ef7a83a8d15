import type { AnyExtension, Editor } from "@tiptap/core";
import { Placeholder } from "@tiptap/extensions";
import { useEditor } from "@tiptap/react";
import { useRef, useState } from "react";
import { t } from "../../i18n/t";
import { filesFrom, hasExternalFiles } from "../files/draggedFiles";
import type { OpenDraft } from "../OpenDraft";
import { sendPicturesToCore } from "../pagePictures";
import { ResizableImage } from "../picture/ResizableImage";
import { setDraftOf } from "../picture/remotePictures";
import { ShownSignature } from "../signature/ShownSignature";
import { CopySerializer } from "./copySerializer";
import { documentContent, parseDocument } from "./documentHtml";
import { pasteProps } from "./pasting";
import { EXTENSIONS } from "./schema";
import { GmailShortcuts } from "./shortcuts";
import { TYPING_RULES } from "./typing";

/** The pieces that the editor shows differently from how they are sent. */
const ON_SCREEN_EXTENSIONS = new Map<string, AnyExtension>([
  ["image", ResizableImage],
  ["nuveloSignature", ShownSignature],
]);

interface EditorCallbacks {
  onLink: () => void;
  onSend: () => void;
  onFiles: (files: File[]) => void;
}

/** An editor's content as HTML and text, in the form that a draft stores. */
export const contentOf = (editor: Editor) => documentContent(editor.state.doc);

/** Where the cursor was last in each letter, so that the user writes on there when it opens again. */
const lastCursors = new Map<string, number>();

/** The text editor of one compose window, which keeps the draft up to date with every change. */
export function useComposeEditor(draft: OpenDraft, callbacks: EditorCallbacks): Editor {
  const latestCallbacks = useRef(callbacks);
  latestCallbacks.current = callbacks;
  const [pasteHandlers] = useState(() => pasteProps((files) => latestCallbacks.current.onFiles(files)));
  const [start] = useState(() => parseDocument(draft.current.html).toJSON());

  const sendPicturesAndReadContent = (editor: Editor): ReturnType<typeof contentOf> => {
    const content = contentOf(editor);
    sendPicturesToCore({ id: draft.current.id, html: content.html });
    return content;
  };

  return useEditor({
    extensions: [
      ...EXTENSIONS.map((extension) => ON_SCREEN_EXTENSIONS.get(extension.name) ?? extension),
      Placeholder.configure({ placeholder: () => t("compose.placeholder") }),
      GmailShortcuts.configure({
        onLink: () => latestCallbacks.current.onLink(),
        onSend: () => latestCallbacks.current.onSend(),
      }),
    ],
    content: start,
    // Recipients that are typed while the editor starts don't move the focus.
    autofocus:
      !draft.wasChanged && draft.current.to.length > 0 && (lastCursors.get(draft.current.id) ?? "start"),
    shouldRerenderOnTransaction: false,
    ...TYPING_RULES,
    coreExtensionOptions: { clipboardTextSerializer: { blockSeparator: "\n" } },
    // The draft decides which remote pictures the editor may load.
    onBeforeCreate: ({ editor }) => setDraftOf(editor, draft.current.id),
    // The draft takes the editor's version at once: content that the editor dropped isn't sent either.
    onCreate: ({ editor }) => draft.patchWithoutSaving(sendPicturesAndReadContent(editor)),
    onUpdate: ({ editor }) => draft.patch(sendPicturesAndReadContent(editor)),
    onSelectionUpdate: ({ editor }) => lastCursors.set(draft.current.id, editor.state.selection.head),
    editorProps: {
      attributes: {
        role: "textbox",
        "aria-multiline": "true",
        "aria-label": t("compose.placeholder"),
        spellcheck: "true",
      },
      clipboardSerializer: new CopySerializer(),
      ...pasteHandlers,
      handleDrop(view, event, _, moved) {
        if (moved || !hasExternalFiles(event.dataTransfer)) return false;
        event.preventDefault();
        const place = view.posAtCoords({ left: event.clientX, top: event.clientY });
        const editor = (view.dom as HTMLElement & { editor: Editor }).editor;
        if (place) editor.commands.setTextSelection(place.pos);
        latestCallbacks.current.onFiles(filesFrom(event.dataTransfer));
        return true;
      },
    },
  });
}
