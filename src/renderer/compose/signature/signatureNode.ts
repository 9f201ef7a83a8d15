import { Node } from "@tiptap/core";
import { type EditorState, NodeSelection, Plugin, TextSelection, type Transaction } from "@tiptap/pm/state";
import type { EditorView } from "@tiptap/pm/view";
import { SIGNATURE_MARKER } from "../../../common/signatures";
import { isWritten } from "../editor/isWritten";
import { sanitizeSignatureHtml, signatureHtmlToText } from "./signatureHtml";

/**
 * Typing or pasting while the signature is selected, as after a click on it, does not replace it: the text goes on below,
 * and begins a new letter above. Null when something else is selected.
 */
function besideSignature({ selection, schema, doc, tr }: EditorState): Transaction | null {
  if (!(selection instanceof NodeSelection) || selection.node.type.name !== "nuveloSignature") return null;
  const isNew = !isWritten(doc) && doc.firstChild?.isTextblock;
  if (!isNew) tr.insert(selection.to, schema.nodes.paragraph!.create());
  return tr.setSelection(TextSelection.create(tr.doc, isNew ? 1 : selection.to + 1)).scrollIntoView();
}

function typeBeside({ state, dispatch }: EditorView, _from: number, _to: number, text: string): boolean {
  const beside = besideSignature(state);
  if (beside) dispatch(beside.insertText(text));
  return beside !== null;
}

/** Only moves the cursor: what is pasted then goes there. */
function pasteBeside({ state, dispatch }: EditorView): boolean {
  const beside = besideSignature(state);
  if (beside) dispatch(beside);
  return false;
}

declare module "@tiptap/core" {
  interface Commands<ReturnType> {
    signature: {
      /** Before something is inserted, which would take the place of a selected signature. */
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
    const dom = document.createElement("div");
    dom.setAttribute(SIGNATURE_MARKER, "");
    dom.innerHTML = sanitizeSignatureHtml(node.attrs.html);
    return { dom };
  },

  addCommands: () => ({
    leaveSignature:
      () =>
      ({ state }) => {
        besideSignature(state);
        return true;
      },
    // The toolkit's own, which all tools use, but for this.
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
