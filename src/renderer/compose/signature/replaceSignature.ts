import type { Editor } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { headsQuote } from "../../../common/quotes/lines";
import { sanitizeSignatureHtml } from "./signatureHtml";
import { SignatureBlock } from "./signatureNode";

const isSignature = ({ type }: Node) => type.name === SignatureBlock.name;
const isEmptyLine = (block?: Node) => block?.type.name === "paragraph" && block.childCount === 0;

/** The signature in a letter; empty if there is none. */
export const signatureIn = ({ state }: Editor): string =>
  state.doc.children.findLast(isSignature)?.attrs.html ?? "";

/**
 * Gives a letter another signature, or none, without notifying the draft. The change is kept out of the undo history, or
 * undo would put the old signature under a letter from the new address.
 */
export function replaceSignature({ state, view }: Editor, html: string): void {
  const { doc, schema, tr } = state;
  const blocks = doc.children;
  const next = html.trim() ? [schema.node(SignatureBlock.name, { html: sanitizeSignatureHtml(html) })] : [];
  let start = blocks.findLastIndex(isSignature);
  let end = start + 1;
  if (start < 0) {
    start = end = indexBelowText(blocks);
    if (next.length > 0) next.unshift(schema.node("paragraph"));
  } else if (next.length === 0 && start > 1 && isEmptyLine(blocks[start - 1])) {
    // The empty line above a signature comes and goes with it.
    start--;
  }
  const positionOf = (index: number) => doc.resolve(0).posAtIndex(index, 0);
  tr.replaceWith(positionOf(start), positionOf(end), next);
  view.dispatch(tr.setMeta("addToHistory", false).setMeta("preventUpdate", true));
}

/** Where the writer's own text ends: at the end of the letter, or above the mail that it quotes. */
function indexBelowText(blocks: readonly Node[]): number {
  const heading = blocks.findIndex(
    (line, at) =>
      blocks[at + 1]?.type.name === "blockquote" && headsQuote(line.firstChild?.textContent ?? ""),
  );
  if (heading < 0) return blocks.length;
  // The first line is the one to write on, also if it is empty.
  return heading > 1 && isEmptyLine(blocks[heading - 1]) ? heading - 1 : heading;
}
