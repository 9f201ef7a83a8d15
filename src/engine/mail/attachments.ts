import { Refusal } from "../../common/codedError";
import { isDecompressionBomb } from "../../common/decompressionBomb";
import { dataUrl } from "../../core/files/dataUrl";
import { savedFileName } from "../../core/files/fileNames";
import type { EngineContext } from "../context";
import type { Feature } from "../feature";
import { AttachmentMaintenance } from "./attachmentFiles";
import { ensureLocal, ReceivedFiles } from "./content";
import { Preview } from "./preview";

/** Larger files are passed by path instead of through the window. */
export const DATA_URL_BYTES_MAX = 15 * 1024 * 1024;

/**
 * Opens attachments in other programs, saves them to files, or hands them to the page. `preview` shows PDF in a
 * window of its own, and opens everything else in another program.
 */
export function attachmentsFeature(context: EngineContext) {
  const { testSavePath = null } = context.deps;
  const files = new ReceivedFiles(context);
  const preview = new Preview(context.deps, files);
  return {
    services: [new AttachmentMaintenance(context), preview],
    requests: {
      attachments: {
        open: (id) => preview.open(id),
        preview: (id) => preview.preview(id),
        async saveAs(id) {
          const attachment = await ensureLocal(context, id);
          if (!attachment?.localPath) throw new Refusal("file-gone");
          const name = savedFileName(attachment.filename);
          const path = testSavePath ?? (await context.chooseSavePath({ name }));
          return path && (await files.exportTo(id, path)) ? path : null;
        },
        async dataUrl(id) {
          const attachment = await ensureLocal(context, id);
          if (!attachment || attachment.size > DATA_URL_BYTES_MAX) return null;
          const found = await files.readBytes(id);
          return found && !isDecompressionBomb(found.bytes)
            ? dataUrl(attachment.mimeType, found.bytes)
            : null;
        },
      },
    },
  } satisfies Feature;
}
