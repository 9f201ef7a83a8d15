import { chmodSync, existsSync, mkdirSync, readdirSync, rmSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { plainFileName } from "../files/fileNames";
import { nextTurn } from "../turns";
import {
  decryptToFile,
  deriveAttachmentKey,
  deriveLegacyAttachmentKeys,
  encryptFileInPlace,
  isEncryptedFile,
  isPartialFile,
  type ReadPolicy,
  readAttachment,
  writeEncrypted,
} from "./attachmentFile";

/** The one way to write and read cached attachments, which are stored encrypted. */
export class AttachmentVault {
  private readonly key: Buffer;
  private readonly readPolicy: ReadPolicy;
  private readonly writeKey: Buffer;
  private readonly materialized = new Map<string, string>();
  private readonly runningCopies = new Map<string, Promise<string>>();
  private readonly runningEncryptions = new Map<string, Promise<unknown>>();

  /** `remap` turns a stored path into the file's current one. `writeSalt` is set only in tests. */
  constructor(
    dbKeyHex: string,
    private readonly tempDir: string,
    private readonly remap: (path: string) => string = (path) => path,
    options: { writeSalt?: string | undefined } = {},
  ) {
    this.key = deriveAttachmentKey(dbKeyHex);
    this.readPolicy = { keys: [this.key, ...deriveLegacyAttachmentKeys(dbKeyHex)], allowsUnencrypted: true };
    this.writeKey = options.writeSalt ? deriveAttachmentKey(dbKeyHex, options.writeSalt) : this.key;
    mkdirSync(tempDir, { recursive: true, mode: 0o700 });
    this.cleanup();
  }

  save(path: string, bytes: Uint8Array): Promise<void> {
    return writeEncrypted(this.writeKey, path, bytes);
  }

  /** Replaces a link by an encrypted copy of its file. Returns false if that was changed meanwhile. */
  replaceLink(path: string): Promise<boolean> {
    return encryptFileInPlace(this.writeKey, path);
  }

  /** Call once all files are encrypted: any plain file after that wasn't written by this program. */
  refuseUnencrypted(): void {
    this.readPolicy.allowsUnencrypted = false;
  }

  /** Encrypts everything in a folder that an earlier version left in plain text. Fails if a file stays as it was. */
  async encryptFolder(folder: string): Promise<void> {
    const entries = await readdir(folder, { withFileTypes: true }).catch(ignoreMissing);
    for (const entry of entries ?? []) {
      const path = join(folder, entry.name);
      if (entry.isDirectory()) await this.encryptFolder(path);
      if (!entry.isFile() || isPartialFile(entry.name)) continue;
      await nextTurn();
      await this.encrypt(path).catch(ignoreMissing);
    }
  }

  hasFile(storedPath: string): boolean {
    return existsSync(this.remap(storedPath));
  }

  async readBytes(storedPath: string): Promise<Buffer> {
    const path = this.remap(storedPath);
    const bytes = await readAttachment(this.readPolicy, path);
    this.encryptInBackground(path);
    return bytes;
  }

  /**
   * A plain copy for other programs, made once and deleted when the application quits. It and its folder are read-only, so
   * that nobody saves their work there.
   */
  async materialize(attachmentId: string, storedPath: string, filename: string): Promise<string> {
    const known = this.materialized.get(attachmentId);
    if (known && existsSync(known)) return known;
    let copying = this.runningCopies.get(attachmentId);
    if (!copying) {
      copying = this.copyOut(attachmentId, this.remap(storedPath), filename).finally(() =>
        this.runningCopies.delete(attachmentId),
      );
      this.runningCopies.set(attachmentId, copying);
    }
    return copying;
  }

  async exportTo(storedPath: string, destination: string): Promise<void> {
    await decryptToFile(this.readPolicy, this.remap(storedPath), destination);
  }

  /** Deletes the plain copies. */
  cleanup(): void {
    this.materialized.clear();
    try {
      for (const entry of readdirSync(this.tempDir)) {
        const folder = join(this.tempDir, entry);
        chmodSync(folder, 0o700);
        rmSync(folder, { recursive: true, force: true });
      }
    } catch {
      // Leftover files are removed at the next start.
    }
  }

  private async copyOut(attachmentId: string, path: string, filename: string): Promise<string> {
    const folder = join(this.tempDir, attachmentId.replace(/[^A-Za-z0-9-]/g, "_"));
    const copy = join(folder, plainFileName(filename) || "attachment");
    mkdirSync(folder, { recursive: true });
    await decryptToFile(this.readPolicy, path, copy);
    chmodSync(copy, 0o400);
    chmodSync(folder, 0o500);
    this.encryptInBackground(path);
    this.materialized.set(attachmentId, copy);
    return copy;
  }

  /** Encrypts a file that an earlier version left in plain text; a failure is tried again at the next read. */
  private encryptInBackground(path: string): void {
    if (this.readPolicy.allowsUnencrypted) this.encrypt(path).catch(() => undefined);
  }

  private async encrypt(path: string): Promise<void> {
    if (isEncryptedFile(path)) return;
    let work = this.runningEncryptions.get(path);
    if (!work) {
      work = encryptFileInPlace(this.key, path).finally(() => this.runningEncryptions.delete(path));
      this.runningEncryptions.set(path, work);
    }
    await work;
  }
}

function ignoreMissing(error: NodeJS.ErrnoException): undefined {
  if (error.code !== "ENOENT") throw error;
}
