import { existsSync } from "node:fs";
import { join } from "node:path";
import type { RewrittenPathCounts } from "../mail/storedPaths";

export const LEGACY_APP_FOLDER = "RU47 Dure";
export const APP_FOLDER = "Nuvelo Mail";

/** A folder of the former product, and where its content is now. */
interface FolderMove {
  from: string;
  to: string;
}

const slashed = (path: string) => path.replace(/\\/g, "/");
/** The form in which paths are compared. */
const norm = (path: string) => slashed(path).replace(/\/+$/, "").toLowerCase();

export function legacyRootMoves(folders: {
  oldUserData: string;
  userData: string;
  localAppData?: string;
}): FolderMove[] {
  const moves = [{ from: folders.oldUserData, to: folders.userData }];
  if (folders.localAppData) {
    const inLocalAppData = (name: string) => joinPath(folders.localAppData ?? "", name);
    moves.push({ from: inLocalAppData(LEGACY_APP_FOLDER), to: inLocalAppData(APP_FOLDER) });
  }
  return moves.filter((move) => norm(move.from) !== norm(move.to));
}

/** Maps a stored path to its new location; null when it isn't in a former folder. */
export function mapLegacyPrefix(path: string, moves: readonly FolderMove[]): string | null {
  if (path === "") return null;
  for (const { from, to } of moves) {
    const root = slashed(from).replace(/\/+$/, "");
    const inside = slashed(path);
    if (norm(path) !== norm(from) && !inside.toLowerCase().startsWith(`${root.toLowerCase()}/`)) continue;
    return joinPath(to, inside.slice(root.length));
  }
  return null;
}

/** Joins in the target path's style, which may differ from this machine's. */
function joinPath(folder: string, rest: string): string {
  const separator = folder.includes("\\") || !folder.includes("/") ? "\\" : "/";
  const tail = rest.replace(/^\/+/, "").replaceAll("/", separator);
  return tail === "" ? folder : `${folder.replace(/[\\/]+$/, "")}${separator}${tail}`;
}

/**
 * The path to read a file from. A data folder may have been moved, or copied from another user or computer, so a stored
 * path into any data folder leads to this one if the file is here.
 */
export function remapLegacyPath(path: string, dataFolder: string): string {
  const [inside] = /\/data\/(?:attachments|compose-files)\/.+$/.exec(slashed(path)) ?? [];
  const current = inside && join(dataFolder, inside);
  return current && existsSync(current) ? current : path;
}

/** SQL LIKE patterns that match every stored path into a former folder. */
export function legacyLikePatterns(moves: readonly FolderMove[]): string[] {
  return [...new Set(moves.map(({ from }) => `%${slashed(from).replace(/\/+$/, "").split("/").at(-1)}%`))];
}

interface PathStore {
  rewriteStoredPaths(
    mapping: (path: string) => string | null,
    options: { like: string[] },
  ): RewrittenPathCounts;
}

/** Points stored paths into the current folders; a file that is still in its old place keeps its path. */
export function repairLegacyPaths(store: PathStore, moves: readonly FolderMove[]): RewrittenPathCounts {
  if (moves.length === 0) return { attachments: 0, drafts: 0, plugins: 0 };
  return store.rewriteStoredPaths(
    (path) => {
      const mapped = mapLegacyPrefix(path, moves);
      return mapped !== null && existsSync(path) && !existsSync(mapped) ? null : mapped;
    },
    { like: legacyLikePatterns(moves) },
  );
}

/**
 * Whether any draft still has a file in this folder of compose files. `paths` holds the attachment paths of all drafts; a
 * value that isn't a string marks an unreadable draft, in which case every folder is kept.
 */
export function composeDirInUse(name: string, paths: readonly unknown[]): boolean {
  const folder = `/compose-files/${name.toLowerCase()}/`;
  return paths.some((path) =>
    typeof path === "string" ? norm(path).includes(folder) : path !== undefined && path !== null,
  );
}
