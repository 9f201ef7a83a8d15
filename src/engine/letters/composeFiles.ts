import { mkdir, readdir, readFile, rm, stat } from "node:fs/promises";
import { dirname, extname, join, sep } from "node:path";
import { MB } from "../../common/messageSize";
import type { DraftAttachment } from "../../common/records/drafts";
import { DAY_MS } from "../../common/time";
import { safeFileName } from "../../core/files/fileNames";
import { composeDirInUse } from "../../core/files/legacyPaths";
import { newId } from "../../core/ids";
import { type EngineContext, type EngineService, inBackground } from "../context";

const PICTURE_TYPES = ["image/jpeg", "image/png"];
const SHRINK_EXT = [".jpg", ".jpeg", ".jfif", ".png", ".webp"];
const FILE_BYTES_MAX = 64 * MB;
const PICTURE_BYTES_MAX = 60 * MB;
/** Placeholder for a draft whose files are unknown: any folder may belong to it. */
const UNREADABLE = {};

export const composeFolder = ({ paths }: EngineContext) =>
  join(dirname(paths.attachmentsDir), "compose-files");

/** The content of a file that was kept for a draft; null for one of the user's own. */
export async function readEncryptedFile(context: EngineContext, path: string): Promise<Buffer | null> {
  return path.startsWith(composeFolder(context) + sep) ? context.deps.vault.readBytes(path) : null;
}

/**
 * Draft files that aren't stored anywhere else: pasted files, scaled-down pictures, attachments of forwarded mail.
 * Each has its own folder, which is deleted at a later start once no draft refers to it.
 */
export class ComposeFiles implements EngineService {
  readonly folder: string;

  constructor(private readonly context: EngineContext) {
    this.folder = composeFolder(context);
  }

  start(): void {
    inBackground(() => this.deleteUnusedFolders());
  }

  async saveImage(filename: string, mimeType: string, bytes: Uint8Array): Promise<DraftAttachment> {
    if (!PICTURE_TYPES.includes(mimeType)) throw new Error("Unsupported picture type");
    return this.save(safeFileName(filename) || "picture.jpg", mimeType, bytes);
  }

  async saveFile(filename: string, mimeType: string, bytes: Uint8Array): Promise<DraftAttachment> {
    if (bytes.length > FILE_BYTES_MAX) throw new Error("File too big to paste; attach it instead");
    const type = /^[\w.+-]+\/[\w.+-]+$/.test(mimeType) ? mimeType : "application/octet-stream";
    return this.save(safeFileName(filename) || "file", type, bytes);
  }

  private async save(filename: string, mimeType: string, bytes: Uint8Array): Promise<DraftAttachment> {
    return { filename, mimeType, path: await this.saveEncrypted(filename, bytes), size: bytes.length };
  }

  /** Keeps a file as long as its draft. It is stored encrypted, since it may come from encrypted mail. */
  async saveEncrypted(filename: string, bytes: Uint8Array): Promise<string> {
    const folder = join(this.folder, newId());
    await mkdir(folder, { recursive: true });
    const path = join(folder, safeFileName(filename) || "file");
    await this.context.deps.vault.save(path, bytes);
    return path;
  }

  /** A picture that the composer may make smaller; null for everything else. */
  async readImage(path: string): Promise<Uint8Array | null> {
    if (!SHRINK_EXT.includes(extname(path).toLowerCase())) return null;
    try {
      if ((await stat(path)).size > PICTURE_BYTES_MAX) return null;
      return (await readEncryptedFile(this.context, path)) ?? (await readFile(path));
    } catch {
      return null;
    }
  }

  fileSizes(paths: readonly string[]): Promise<(number | null)[]> {
    return Promise.all(
      paths.map((path) =>
        stat(path).then(
          ({ size }) => size,
          () => null,
        ),
      ),
    );
  }

  /** Removes the folders that no stored draft refers to any more; when in doubt, a folder stays. */
  async deleteUnusedFolders(): Promise<void> {
    const names = await readdir(this.folder).catch(() => []);
    if (names.length === 0) return;
    const { store, deps } = this.context;
    const paths = store
      .listDrafts()
      .flatMap(({ attachments }) =>
        Array.isArray(attachments) ? attachments.map(({ path }) => path) : [UNREADABLE],
      );
    for (const name of names) {
      const folder = join(this.folder, name);
      if (composeDirInUse(folder, name, paths, deps.remapPath)) continue;
      const stats = await stat(folder).catch(() => null);
      if (stats && Date.now() - stats.mtimeMs >= DAY_MS) {
        await rm(folder, { recursive: true, force: true }).catch(() => {});
      }
    }
  }
}
