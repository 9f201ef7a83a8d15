import { Node } from "@tiptap/core";
import { type EditorState, NodeSelection, Plugin, TextSelection, type Transaction } from "@tiptap/pm/state";
import type { EditorView } from "@tiptap/pm/view";
import { SIGNATURE_MARKER } from "../../../common/signatures";
import { hasUserContent } from "../editor/hasUserContent";
import { sanitizeSignatureHtml, signatureHtmlToText } from "./signatureHtml";

/**
 * Typing or pasting doesn't replace a selected signature: the text goes below it, or above it in an empty
 * letter. Returns null when something else is selected.
 */
function moveBesideSignature({ selection, schema, doc, tr }: EditorState): Transaction | null {
  if (!(selection instanceof NodeSelection) || selection.node.type.name !== "nuveloSignature") return null;
  const isNew = !hasUserContent(doc) && doc.firstChild?.isTextblock;
  if (!isNew) tr.insert(selection.to, schema.nodes.paragraph!.create());
  return tr.setSelection(TextSelection.create(tr.doc, isNew ? 1 : selection.to + 1)).scrollIntoView();
}

function typeBeside({ state, dispatch }: EditorView, _from: number, _to: number, text: string): boolean {
  const beside = moveBesideSignature(state);
  if (beside) dispatch(beside.insertText(text));
  return beside !== null;
}

/** Only moves the cursor; the paste then happens there. */
function pasteBeside({ state, dispatch }: EditorView): boolean {
  const beside = moveBesideSignature(state);
  if (beside) dispatch(beside);
  return false;
}

/** A document without a window loads nothing, so writing a signature out doesn't fetch its pictures. */
const inertDocument = document.implementation.createHTMLDocument();

declare module "@tiptap/core" {
  interface Commands<ReturnType> {
    signature: {
      /** Call before inserting anything, so that a selected signature isn't replaced. */
      leaveSignature: () => ReturnType;
    };
  }
}

/** The writer's signature: one piece in the editor, sent exactly as it was designed. */
export const SignatureBlock = Node.create({
  name: "nuveloSignature",
  group: "block",
  atom: true,
  selectable: true,
  draggable: false,

  addAttributes: () => ({ html: { default: "", rendered: false } }),

  parseHTML: () => [
    {
      tag: `div[${SIGNATURE_MARKER}]`,
      priority: 100,
      getAttrs: (element) => ({ html: sanitizeSignatureHtml(element.innerHTML) }),
    },
  ],

  renderHTML({ node }) {
    const dom = inertDocument.createElement("div");
    dom.setAttribute(SIGNATURE_MARKER, "");
    dom.innerHTML = sanitizeSignatureHtml(node.attrs.html);
    return { dom };
  },

  addCommands: () => ({
    leaveSignature:
      () =>
      ({ state }) => {
        moveBesideSignature(state);
        return true;
      },
    // Overrides the toolkit's command, which all tools use, so that it leaves the signature first.
    insertContent:
      (content, options) =>
      ({ chain }) =>
        chain()
          .leaveSignature()
          .command(({ tr: { selection }, commands }) => commands.insertContentAt(selection, content, options))
          .run(),
  }),

  addProseMirrorPlugins: () => [
    new Plugin({ props: { handleTextInput: typeBeside, handlePaste: pasteBeside } }),
  ],

  renderText: ({ node }) => signatureHtmlToText(node.attrs.html),
});
