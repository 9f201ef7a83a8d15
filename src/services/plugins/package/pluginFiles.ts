import { existsSync } from "node:fs";
import { mkdir, readdir, rm, writeFile } from "node:fs/promises";
import { dirname, join, sep } from "node:path";
import type { PackageFiles } from "./zip";

/**
 * The installed packages on disk, each version in its own folder. A new version is written beside the running
 * one; only the plug-in's record decides which is used.
 */
export class PluginFiles {
  constructor(private readonly folder: string) {}

  /** Returns the folder. If it can't be written completely, nothing is left behind. */
  async write(id: string, version: string, files: PackageFiles): Promise<string> {
    const folder = this.unusedFolderPath(id, version);
    try {
      for (const [path, bytes] of files) {
        const file = join(folder, path);
        await mkdir(dirname(file), { recursive: true });
        await writeFile(file, bytes, { flush: true });
      }
      return folder;
    } catch (error) {
      await rm(folder, { recursive: true, force: true });
      throw error;
    }
  }

  /** Removes every version of a plug-in but the one in `used`. */
  async removeUnusedVersions(id: string, used?: string): Promise<void> {
    const folder = join(this.folder, id);
    for (const name of await readdir(folder).catch(() => [])) {
      const version = join(folder, name);
      if (version !== used) await rm(version, { recursive: true, force: true });
    }
    if (!used?.startsWith(folder + sep)) await rm(folder, { recursive: true, force: true });
  }

  /** The same version may be there already, and in use. */
  private unusedFolderPath(id: string, version: string): string {
    const folder = join(this.folder, id, version);
    return existsSync(folder) ? `${folder}.${Date.now().toString(36)}` : folder;
  }
}
