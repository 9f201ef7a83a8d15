import { readdir, readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import { Refusal } from "../../../common/codedError";
import { type PackageFiles, ZIP_LIMITS } from "./zip";

/** Reads the files of a plug-in under development, skipping hidden files and library folders. */
export async function readFolder(root: string): Promise<PackageFiles> {
  const files: PackageFiles = new Map();
  let total = 0;

  async function read(folder: string): Promise<void> {
    for (const entry of await readdir(join(root, folder), { withFileTypes: true })) {
      if (entry.name.startsWith(".") || entry.name === "node_modules") continue;
      const path = folder ? `${folder}/${entry.name}` : entry.name;
      if (entry.isDirectory()) {
        await read(path);
        continue;
      }
      const full = join(root, path);
      const info = await stat(full);
      if (!info.isFile()) continue;
      if (files.size >= ZIP_LIMITS.maxEntries) refuse(`more than ${ZIP_LIMITS.maxEntries} files`);
      if (info.size > ZIP_LIMITS.maxFileBytes) {
        refuse(`${path} is larger than ${ZIP_LIMITS.maxFileBytes} bytes`);
      }
      total += info.size;
      if (total > ZIP_LIMITS.maxTotalBytes) refuse("folder exceeds the package size limit");
      files.set(path, await readFile(full));
    }
  }

  await read("");
  return files;
}

function refuse(reason: string): never {
  throw new Refusal("invalid-package", reason);
}
