import { Node } from "@tiptap/core";
import { SIGNATURE_MARKER } from "../../../common/signatures";
import { sanitizeSignatureHtml, signatureHtmlToText } from "./signatureHtml";

/** A document without a window loads nothing, so writing a signature out doesn't fetch its pictures. */
const inertDocument = document.implementation.createHTMLDocument();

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

  renderText: ({ node }) => signatureHtmlToText(node.attrs.html),
});
