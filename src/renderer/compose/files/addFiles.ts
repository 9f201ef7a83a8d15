import type { Editor } from "@tiptap/core";
import { t } from "../../i18n/t";
import { explainError } from "../../store/explainError";
import { useStore } from "../../store/store";
import { showFailure } from "../../toasts/showFailure";
import type { OpenDraft } from "../OpenDraft";
import { dataUrlToBlob } from "./dataUrl";
import { isFolder } from "./draggedFiles";
import { filesToAttachments } from "./filesToAttachments";
import { inlineImage, isInlineImage } from "./inlineImage";

const toast = (text: string) => useStore.getState().showToast(text);

async function insertPicture(editor: Editor, picture: File): Promise<void> {
  try {
    const { src, width } = await inlineImage(picture);
    const alt = picture.name.replace(/\.[^.]*$/, "");
    editor.chain().focus().insertPicture({ src, alt, width }).run();
  } catch {
    toast(t("editor.imageFailed"));
  }
}

async function withoutUnreadable(files: readonly File[]): Promise<File[]> {
  // A missing file has no size, and an empty part of it could be read.
  const startOf = (file: File) => (file.size > 0 ? file.slice(0, 1) : file);
  const starts = await Promise.allSettled(files.map((file) => startOf(file).arrayBuffer()));
  return files.filter((_, index) => starts[index]!.status === "fulfilled");
}

/** Pictures go into the text with mode "inline"; all other files are attached. */
export async function addFiles(
  draft: OpenDraft,
  editor: Editor,
  filesAndFolders: readonly File[],
  mode: "inline" | "attach",
  onError: (message: string) => void,
): Promise<void> {
  const withoutFolders = filesAndFolders.filter((file) => !isFolder(file));
  if (withoutFolders.length < filesAndFolders.length) onError(t("error.letter-file-folder"));
  const files = await withoutUnreadable(withoutFolders);
  // The browser leaves out files whose names it can't handle, perhaps all of them.
  if (files.length < withoutFolders.length || filesAndFolders.length === 0)
    onError(t("error.letter-file-unreadable"));
  const isPicture = (file: File) => mode === "inline" && isInlineImage(file);
  for (const picture of files.filter(isPicture)) await insertPicture(editor, picture);
  const others = files.filter((file) => !isPicture(file));
  if (others.length === 0) return;
  try {
    const { attachments, tooBig } = await filesToAttachments(others);
    if (attachments.length > 0) {
      draft.patch({ attachments: [...draft.current.attachments, ...attachments] });
      toast(t("editor.attached", { n: attachments.length }));
    }
    for (const name of tooBig) toast(t("editor.pasteTooBig", { name }));
  } catch (error) {
    onError(explainError(error));
  }
}

/** Lets the user choose a picture for the text. */
export async function pickPicture(editor: Editor): Promise<void> {
  const picked = await mail.compose.pickImage().catch(showFailure);
  if (!picked) return;
  const picture = "dataUrl" in picked ? dataUrlToBlob(picked.dataUrl) : null;
  if (picture && "filename" in picked) {
    await insertPicture(editor, new File([picture], picked.filename, { type: picture.type }));
  } else toast(t("editor.imageFailed"));
}
