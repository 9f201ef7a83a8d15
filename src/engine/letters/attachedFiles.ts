import { constants } from "node:fs";
import { access, stat } from "node:fs/promises";
import { Refusal } from "../../common/codedError";
import type { DraftAttachment } from "../../common/records/drafts";

/** Throws an error that names the unusable attachment, instead of the system's message with its full path. */
export async function checkAttachedFiles(
  attachments: readonly Pick<DraftAttachment, "path" | "base64" | "filename">[],
): Promise<void> {
  for (const { path, base64, filename } of attachments) {
    if (!path || base64 !== undefined) continue;
    try {
      await access(path, constants.R_OK);
    } catch {
      throw new Refusal("letter-file-unreadable", filename);
    }
    if ((await stat(path)).isDirectory()) throw new Refusal("letter-file-folder", filename);
  }
}
