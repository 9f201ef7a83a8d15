import type { Folder, FolderRole } from "./records/accounts";

/** Server folders that show the mail of other folders, the most complete one first. */
export const VIRTUAL_FOLDER_ROLES: readonly FolderRole[] = ["all", "important", "starred"];

export const isVirtualFolder = ({ role }: Pick<Folder, "role">): boolean =>
  VIRTUAL_FOLDER_ROLES.includes(role);

/**
 * The roles of those folders of an account that only show mail of the others. At Gmail, the user's own folders are labels,
 * which mail keeps when it is archived.
 */
export function virtualRolesIn(folders: readonly Folder[]): readonly FolderRole[] {
  if (folders.some(({ remoteId }) => /^\[(Gmail|Google Mail)\]\//.test(remoteId)))
    return [...VIRTUAL_FOLDER_ROLES, "custom"];
  return folders.some(isVirtualFolder) ? VIRTUAL_FOLDER_ROLES : [];
}
