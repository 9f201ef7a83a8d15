import { MB } from "../../../common/messageSize";
import type { DraftAttachment } from "../../../common/records/drafts";

/** A file from the clipboard or another program has to be read and stored; larger ones are refused. */
const MAX_PATHLESS_BYTES = 64 * MB;

const OFFICE = "application/vnd.openxmlformats-officedocument";
const MIME_BY_EXT: Record<string, string> = {
  pdf: "application/pdf",
  png: "image/png",
  jpg: "image/jpeg",
  jpeg: "image/jpeg",
  gif: "image/gif",
  webp: "image/webp",
  txt: "text/plain",
  csv: "text/csv",
  zip: "application/zip",
  docx: `${OFFICE}.wordprocessingml.document`,
  xlsx: `${OFFICE}.spreadsheetml.sheet`,
  pptx: `${OFFICE}.presentationml.presentation`,
};

function mimeOf({ name, type }: File): string {
  const extension = name.split(".").at(-1)!.toLowerCase();
  return type || (MIME_BY_EXT[extension] ?? "application/octet-stream");
}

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
    else if (size > MAX_PATHLESS_BYTES) taken.tooBig.push(filename);
    else {
      const bytes = new Uint8Array(await file.arrayBuffer());
      taken.attachments.push(await mail.compose.saveFile(nameOf(file), mimeType, bytes));
    }
  }
  return taken;
}
