import { readFile, stat } from "node:fs/promises";
import { basename } from "node:path";
import type { Handlers } from "../../bridge/contract";
import { mimeTypeOfFile } from "../../common/fileTypes";
import type { PickedFile, PickedImage } from "../../common/records/requests";
import { dataUrl } from "../../core/files/dataUrl";
import type { Dialogs } from "../../desktop/desktop";
import type { EngineContext } from "../context";
import { DATA_URL_BYTES_MAX } from "../mail/attachments";
import { checkAttachedFiles } from "./attachedFiles";
import { sniffImageMime } from "./imageType";

/** The desktop's dialogs also return a name that the user has typed, whether or not there is such a file. */
async function choose(dialogs: Dialogs, options: Parameters<Dialogs["chooseFiles"]>[0]): Promise<string[]> {
  const paths = await dialogs.chooseFiles(options);
  await checkAttachedFiles(paths.map((path) => ({ path, filename: basename(path) })));
  return paths;
}

async function describePickedFile(path: string): Promise<PickedFile> {
  const filename = basename(path);
  return { filename, mimeType: mimeTypeOfFile(filename), path, size: (await stat(path)).size };
}

async function readPickedImage(path: string): Promise<PickedImage> {
  if ((await stat(path)).size > DATA_URL_BYTES_MAX) return { error: "too-big" };
  const bytes = await readFile(path);
  const type = sniffImageMime(bytes);
  return type ? { dataUrl: dataUrl(type, bytes), filename: basename(path) } : { error: "not-image" };
}

export function filePickers(context: EngineContext): Pick<Handlers["compose"], "pickFiles" | "pickImage"> {
  const { dialogs } = context.deps.desktop;
  return {
    async pickFiles() {
      const paths = await choose(dialogs, { title: context.translate("compose.attach"), multiple: true });
      return Promise.all(paths.map(describePickedFile));
    },
    async pickImage() {
      const extensions = ["png", "jpg", "jpeg", "gif", "webp", "bmp", "svg"];
      const filters = [{ name: "Images", extensions }];
      const [path] = await choose(dialogs, { title: context.translate("editor.image"), filters });
      return path ? readPickedImage(path) : null;
    },
  };
}
