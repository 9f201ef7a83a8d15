import { mkdir, readdir, readFile, readlink, rm, stat, symlink } from "node:fs/promises";
import { basename, dirname, extname, join, sep } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { MB } from "../../common/messageSize";
import type { DraftAttachment } from "../../common/records/drafts";
import { DAY_MS } from "../../common/time";
import { safeFileName } from "../../core/files/fileNames";
import { composeDirInUse } from "../../core/files/legacyPaths";
import { newId } from "../../core/ids";
import { nextTurn } from "../../core/turns";
import { type EngineContext, inBackground } from "../context";
import { checkAttachedFiles } from "./attachedFiles";

const PICTURE_TYPES = ["image/jpeg", "image/png"];
const SHRINK_EXT = [".jpg", ".jpeg", ".jfif", ".png", ".webp"];
const FILE_BYTES_MAX = 64 * MB;
const PICTURE_BYTES_MAX = 60 * MB;
/** Another program may still be writing a file that has changed this recently. */
const REST_MS = 2000;
const COPY_TIMEOUT_MS = 10_000;

const isAtRest = (changedAt: number) => Math.abs(Date.now() - changedAt) > REST_MS;

export const composeFolder = ({ paths }: EngineContext) =>
  join(dirname(paths.attachmentsDir), "compose-files");

/** The content of a file that was kept for a draft; null for one that is only read where the user has it. */
export async function readEncryptedFile(context: EngineContext, path: string): Promise<Buffer | null> {
  if (!path.startsWith(composeFolder(context) + sep)) return null;
  const original = await readlink(path).catch(() => null);
  if (original === null) return context.deps.vault.readBytes(path);
  // Not through the link, since the encrypted copy can take its place at any moment.
  return (await stat(original)).size > FILE_BYTES_MAX ? null : readFile(original);
}

/**
 * The files of drafts: copies of the user's own, pasted ones, scaled-down pictures, attachments of forwarded mail. Each
 * has its own folder, which is deleted once no letter needs it.
 */
export class ComposeFiles {
  readonly folder: string;
  /** The copies that are being made, by their paths. */
  private readonly copying = new Map<string, Promise<void>>();

  constructor(private readonly context: EngineContext) {
    this.folder = composeFolder(context);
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
    const path = await this.createPlace(filename);
    await this.context.deps.vault.save(path, bytes);
    return path;
  }

  private async createPlace(filename: string): Promise<string> {
    const folder = join(this.folder, newId());
    await mkdir(folder, { recursive: true });
    return join(folder, safeFileName(filename) || "file");
  }

  /**
   * Attaches a file of the user, who may edit, move or replace it before the letter leaves. So the letter gets a copy. A
   * link takes its place until it is made, and stays if the file can't be copied.
   */
  async attach(original: string, mimeType: string): Promise<DraftAttachment> {
    const filename = basename(original);
    await checkAttachedFiles([{ path: original, filename }]);
    const { size, mtimeMs } = await stat(original);
    const path = await this.createPlace(filename);
    await symlink(original, path);
    const copying = this.copyLinked(path).finally(() => this.copying.delete(path));
    this.copying.set(path, copying);
    inBackground(() => copying);
    // The size of an unfinished file is measured once it is copied.
    return { filename, mimeType, path, ...(isAtRest(mtimeMs) && { size }) };
  }

  /** Copies the file once it rests. Some, such as logs, never do, so it is looked at less and less often. */
  private async copyLinked(path: string): Promise<void> {
    for (let pause = REST_MS / 4; pause < DAY_MS; pause *= 1.1) {
      const { size, mtimeMs } = await stat(path);
      if (size > FILE_BYTES_MAX) return;
      if (isAtRest(mtimeMs) && (await this.context.deps.vault.replaceLink(path))) return;
      await sleep(pause);
    }
  }

  /** Waits for copies that are being made, but not for long. */
  async finishCopying(files: readonly Pick<DraftAttachment, "path">[]): Promise<void> {
    const copies = files.map(({ path = "" }) => this.copying.get(path));
    await Promise.race([Promise.allSettled(copies), sleep(COPY_TIMEOUT_MS, null, { ref: false })]);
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
    const measure = async (path: string) => {
      // The encrypted copy is a little larger.
      const original = await readlink(path).catch(() => path);
      await this.finishCopying([{ path }]);
      return (await stat(original)).size;
    };
    return Promise.all(paths.map((path) => measure(path).catch(() => null)));
  }

  /** `paths` holds the files that letters still need; see `composeDirInUse`. */
  async deleteFilesExcept(paths: readonly unknown[]): Promise<void> {
    for (const name of await readdir(this.folder).catch(() => [])) {
      await nextTurn();
      const folder = join(this.folder, name);
      if (composeDirInUse(name, paths)) continue;
      const stats = await stat(folder).catch(() => null);
      if (stats && Date.now() - stats.mtimeMs >= DAY_MS) {
        await rm(folder, { recursive: true, force: true }).catch(() => {});
      }
    }
  }
}
