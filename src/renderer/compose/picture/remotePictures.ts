import type { Editor } from "@tiptap/core";
import { useStore } from "../../store/store";

/** The draft that an editor writes, so that its pictures know whom they come from. */
const draftIds = new WeakMap<Editor, string>();

export function setDraftOf(editor: Editor, draftId: string): void {
  draftIds.set(editor, draftId);
}

/**
 * Quoted mail keeps the addresses of its pictures, but answering must not tell the sender that it was read: they show
 * only where the reader would show them, too.
 */
export function mayShowPicture(src: string, editor: Editor): boolean {
  if (!/^(?:https?:)?\/\//i.test(src.trim())) return true;
  const { settings, accounts, composers } = useStore.getState();
  if (settings?.images === "allow") return true;
  const draft = composers.find(({ id }) => id === draftIds.get(editor));
  const trusted = accounts.find(({ id }) => id === draft?.accountId)?.trustedSenders ?? [];
  const known = new Set(trusted.map((address) => address.toLowerCase()));
  return draft?.inReplyTo != null && draft.to.some(({ email }) => known.has(email.toLowerCase()));
}
