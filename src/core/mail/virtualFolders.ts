import type { Folder, FolderRole } from "../../common/records/accounts";
import type { MessageSummary } from "../../common/records/messages";
import { str } from "../store/rows";
import type { MailStore } from "./mailStore";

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

/** The other rows of the same mail in its account, with their folders. */
export function listDuplicates(
  store: MailStore,
  message: MessageSummary,
): { id: string; folderId: string; role: FolderRole }[] {
  const { id, accountId, messageId, date, size, subject } = message;
  return store
    .stmt(
      `SELECT m.id, m.folder_id, f.role FROM messages m CROSS JOIN folders f ON f.id = m.folder_id
       WHERE m.date = ? AND m.deleted = 0 AND +m.account_id = ? AND +m.message_id IS ?
         AND m.size = ? AND m.subject = ? AND m.id <> ?`,
    )
    .all(date, accountId, messageId, size, subject, id)
    .map((row) => ({ id: str(row.id), folderId: str(row.folder_id), role: str(row.role) as FolderRole }));
}
