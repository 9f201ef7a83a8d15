import { mimeTypeOfFile } from "../../../common/fileTypes";
import { MB } from "../../../common/messageSize";
import type { DraftAttachment } from "../../../common/records/drafts";
import { t } from "../../i18n/t";

/** A file without a path, such as a pasted picture, has to be read and stored. Larger ones are refused. */
const PATHLESS_BYTES_MAX = 64 * MB;

const mimeOf = ({ name, type }: File) => type || mimeTypeOfFile(name);

function nameOf(file: File): string {
  if (file.name) return file.name;
  const time = new Date().toISOString().slice(0, 19).replace(/[T:]/g, "-");
  const extension = /\/(\w*)/.exec(mimeOf(file))?.[1] || "bin";
  return `pasted-${time}.${extension}`;
}

export async function toAttachment(file: File): Promise<DraftAttachment> {
  const path = await nuveloFiles.pathFor(file);
  if (path) return mail.compose.attachFile(path, mimeOf(file));
  if (file.size > PATHLESS_BYTES_MAX) throw new Error(t("editor.pasteTooBig", { name: file.name }));
  const content = await file.arrayBuffer().catch(() => null);
  if (!content) throw new Error(t("error.letter-file-unreadable"));
  return mail.compose.saveFile(nameOf(file), mimeOf(file), new Uint8Array(content));
}
