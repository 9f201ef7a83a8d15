import { getMarkRange } from "@tiptap/core";
import Link from "@tiptap/extension-link";
import type { Slice } from "@tiptap/pm/model";
import { type EditorState, Plugin, Selection, type Transaction } from "@tiptap/pm/state";
import type { EditorView } from "@tiptap/pm/view";
import { find } from "linkifyjs";
import { isValidEmail } from "../../format/addresses";

/** Where a typed link leads. */
export function linkTarget(typed: string): string {
  if (/^(?:https?|mailto|tel):/i.test(typed)) return typed;
  return isValidEmail(typed) ? `mailto:${typed}` : `https://${typed}`;
}

/** Whether text is meant as a link. "plan.md" counts as a file name, although a site of that name exists. */
const isMeantAsLink = (address: string) => /^(?:[a-z][a-z\d+.-]*:|www\.|[^\s/@]+@)/i.test(address);

interface LinkedText {
  from: number;
  to: number;
  text: string;
  href: string;
}

function linkAt({ doc, schema }: EditorState, position: number): LinkedText | null {
  const type = schema.marks.link!;
  const place = doc.resolve(position);
  const range = getMarkRange(place, type);
  const mark = range && type.isInSet(doc.nodeAt(range.from)!.marks);
  return mark ? { ...range, text: doc.textBetween(range.from, range.to), href: mark.attrs.href } : null;
}

/** Whether a link's text is its target, in which case the two must be kept in sync. */
const showsTarget = (link: LinkedText | null): link is LinkedText =>
  link !== null && linkTarget(link.text) === link.href;

/** Turns the addresses in the word before the cursor into links. */
function linkWord({ state, dispatch, composing }: EditorView): void {
  const { selection, tr, schema, doc } = state;
  const { $from, empty } = selection;
  const { parent, parentOffset, nodeAfter } = $from;
  if (composing || !empty || !parent.isTextblock || parent.type.spec.code) return;
  if (nodeAfter?.isText && /^\S/.test(nodeAfter.text!)) return;
  const [word] = /\S*$/.exec(parent.textBetween(0, parentOffset, undefined, " "))!;
  const start = $from.pos - word.length;
  const { link, code } = schema.marks;
  for (const found of find(word)) {
    const [from, to] = [start + found.start, start + found.end];
    const isTaken = doc.rangeHasMark(from, to, link!) && !showsTarget(linkAt(state, from));
    if (!isMeantAsLink(found.value) || isTaken || doc.rangeHasMark(from, to, code!)) continue;
    tr.addMark(from, to, link!.create({ href: linkTarget(found.value) }));
  }
  if (tr.docChanged) dispatch(tr);
}

/** Updates a link's target when the address in its text is corrected or extended. */
function updateLinkTarget(before: EditorState, after: EditorState): Transaction | null {
  const old = linkAt(before, before.selection.from);
  if (!showsTarget(old) || old.from >= after.doc.content.size) return null;
  const now = linkAt(after, old.from);
  if (now?.from !== old.from || now.href !== old.href) return null;
  const { parent, parentOffset } = after.doc.resolve(now.from);
  const [word] = /^\S*/.exec(parent.textBetween(parentOffset, parent.content.size, undefined, " "))!;
  const found = find(word)[0];
  if (found?.start !== 0 || !isMeantAsLink(found.value)) return null;
  const [to, href] = [now.from + found.end, linkTarget(found.value)];
  if (to === now.to && href === now.href) return null;
  const link = after.schema.marks.link!;
  return after.tr.removeMark(now.from, now.to, link).addMark(now.from, to, link.create({ href }));
}

/** Links the selected words to a pasted address. If they stayed selected, the next words would replace them. */
function linkToPasted({ state, dispatch }: EditorView, _event: ClipboardEvent, { content }: Slice): boolean {
  const { from, to, empty } = state.selection;
  const address = content.textBetween(0, content.size, "\n");
  if (find(address)[0]?.value !== address || !isMeantAsLink(address)) return false;
  // Another address makes way, or it would lead elsewhere than it says.
  const hasAddress = find(state.doc.textBetween(from, to, "\n")).some(({ value }) => isMeantAsLink(value));
  if (empty || hasAddress || showsTarget(linkAt(state, from))) return false;
  const link = state.schema.marks.link!.create({ href: linkTarget(address) });
  const tr = state.tr.addMark(from, to, link);
  dispatch(tr.setSelection(Selection.near(tr.doc.resolve(to), -1)));
  return true;
}

/** Links, made by hand or from a typed address once a space, Enter or leaving the editor completes it. */
export const WebLink = Link.extend({
  addAttributes: () => ({ href: { default: null } }),
  addProseMirrorPlugins() {
    const autolinkPlugin = new Plugin({
      appendTransaction: (changes, before, after) =>
        changes.some(({ docChanged }) => docChanged) ? updateLinkTarget(before, after) : null,
      props: {
        handlePaste: linkToPasted,
        handleTextInput(view, _from, _to, text) {
          if (/^\s/.test(text)) linkWord(view);
          return false;
        },
        handleDOMEvents: {
          keydown(view, event) {
            if (event.key === "Enter") linkWord(view);
          },
          // Skipped when the window loses the focus: the user may be looking up the rest of the address.
          blur: (view) => void (document.hasFocus() && linkWord(view)),
        },
      },
    });
    return [...(this.parent?.() ?? []), autolinkPlugin];
  },
}).configure({
  openOnClick: false,
  autolink: false,
  linkOnPaste: false,
  defaultProtocol: "https",
  shouldAutoLink: isMeantAsLink,
  HTMLAttributes: { target: null, rel: null },
});
