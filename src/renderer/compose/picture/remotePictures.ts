import type { Editor } from "@tiptap/core";
import { isRemote } from "../../mailHtml/pictures";
import { loadsPictures } from "../../people/risk";
import { useStore } from "../../store/store";

/** The draft that each editor belongs to, used to find out who sent its quoted pictures. */
const draftIds = new WeakMap<Editor, string>();

export function setDraftOf(editor: Editor, draftId: string): void {
  draftIds.set(editor, draftId);
}

/**
 * Quoted mail keeps its picture URLs, but replying must not reveal to the sender that the mail was read. So
 * the pictures load only if the reader would load them too.
 */
export function mayShowPicture(src: string, editor: Editor): boolean {
  if (!isRemote(src)) return true;
  const { settings, accounts, composers, messages } = useStore.getState();
  const draft = composers.find(({ id }) => id === draftIds.get(editor));
  const answered = draft?.inReplyTo && messages.find(({ messageId }) => messageId === draft.inReplyTo);
  if (!answered) return settings?.images === "allow";
  const account = accounts.find(({ id }) => id === draft.accountId);
  return loadsPictures(answered, account, settings);
}
