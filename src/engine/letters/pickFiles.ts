import { readFile, stat } from "node:fs/promises";
import { basename } from "node:path";
import type { Handlers } from "../../bridge/contract";
import { mimeTypeOfFile } from "../../common/fileTypes";
import type { PickedImage } from "../../common/records/requests";
import { dataUrl } from "../../core/files/dataUrl";
import type { EngineContext } from "../context";
import { DATA_URL_BYTES_MAX } from "../mail/attachments";
import { checkAttachedFiles } from "./attachedFiles";
import type { ComposeFiles } from "./composeFiles";
import { sniffImageMime } from "./imageType";

async function readPickedImage(path: string): Promise<PickedImage> {
  await checkAttachedFiles([{ path, filename: basename(path) }]);
  if ((await stat(path)).size > DATA_URL_BYTES_MAX) return { error: "too-big" };
  const bytes = await readFile(path);
  const type = sniffImageMime(bytes);
  return type ? { dataUrl: dataUrl(type, bytes), filename: basename(path) } : { error: "not-image" };
}

export function filePickers(context: EngineContext, files: ComposeFiles) {
  const { dialogs } = context.deps.desktop;
  return {
    async pickFiles() {
      const paths = await dialogs.chooseFiles({ title: context.translate("compose.attach"), multiple: true });
      return Promise.all(paths.map((path) => files.attach(path, mimeTypeOfFile(path))));
    },
    async pickImage() {
      const extensions = ["png", "jpg", "jpeg", "gif", "webp", "bmp", "svg"];
      const filters = [{ name: "Images", extensions }];
      const [path] = await dialogs.chooseFiles({ title: context.translate("editor.image"), filters });
      return path ? readPickedImage(path) : null;
    },
  } satisfies Partial<Handlers["compose"]>;
}
