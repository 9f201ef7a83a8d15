import { mimeTypeOfFile } from "../../../common/fileTypes";
import { MB } from "../../../common/messageSize";
import type { DraftAttachment } from "../../../common/records/drafts";

/** A file without a path, such as a pasted picture, has to be read and stored. Larger ones are refused. */
const PATHLESS_BYTES_MAX = 64 * MB;

const mimeOf = ({ name, type }: File) => type || mimeTypeOfFile(name);

function nameOf(file: File): string {
  if (file.name) return file.name;
  const time = new Date().toISOString().slice(0, 19).replace(/[T:]/g, "-");
  const extension = /\/(\w*)/.exec(mimeOf(file))?.[1] || "bin";
  return `pasted-${time}.${extension}`;
}

interface TakenFiles {
  attachments: DraftAttachment[];
  tooBig: string[];
}

export async function filesToAttachments(files: readonly File[]): Promise<TakenFiles> {
  const taken: TakenFiles = { attachments: [], tooBig: [] };
  for (const file of files) {
    const { name: filename, size } = file;
    const mimeType = mimeOf(file);
    const path = await nuveloFiles.pathFor(file);
    if (path) taken.attachments.push({ filename, mimeType, path, size });
    else if (size > PATHLESS_BYTES_MAX) taken.tooBig.push(filename);
    else {
      const bytes = new Uint8Array(await file.arrayBuffer());
      taken.attachments.push(await mail.compose.saveFile(nameOf(file), mimeType, bytes));
    }
  }
  return taken;
}
