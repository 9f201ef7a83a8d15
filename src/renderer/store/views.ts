import { type Folder, type FolderRole, isTrashOrSpam } from "../../common/records/accounts";
import type { MessageSummary } from "../../common/records/messages";
import { virtualRolesIn } from "../../common/virtualFolders";
import { t } from "../i18n/t";
import type { MailView, ViewState } from "./state";

type Folders = Record<string, Folder[]>;

/** A key that is the same for views whose fields are equal. */
function viewKey(view: MailView): string {
  return JSON.stringify(view, (_, value) =>
    value && typeof value === "object" ? Object.fromEntries(Object.entries(value).sort()) : value,
  );
}

/** The same for a view and its inbox tab. */
export const listKey = ({ view, inboxTab }: Pick<ViewState, "view" | "inboxTab">) =>
  `${viewKey(view)} ${inboxTab}`;

export function sameView(a: MailView, b: MailView): boolean {
  return viewKey(a) === viewKey(b);
}

export const isSearch = ({ kind }: MailView) => kind === "search" || kind === "aisearch";

export function findFolder(folders: Folders, folderId: string): Folder | undefined {
  for (const list of Object.values(folders)) {
    const folder = list.find((candidate) => candidate.id === folderId);
    if (folder) return folder;
  }
  return undefined;
}

export function viewRole(view: MailView, folders: Folders): FolderRole | null {
  if (view.kind === "role") return view.role;
  if (view.kind === "folder") return findFolder(folders, view.folderId)?.role ?? null;
  return null;
}

/** Whether a view only shows mail of other folders, so that filed mail stays in it. */
export function spansFolders(view: MailView, folders: Folders): boolean {
  const folder = view.kind === "folder" && findFolder(folders, view.folderId);
  if (folder) return virtualRolesIn(folders[folder.accountId]!).includes(folder.role);
  return view.kind === "label" || (view.kind === "role" && ["starred", "all"].includes(view.role));
}

/** The role of the folder that a message is in. */
export function messageRole(
  { accountId, folderId }: Pick<MessageSummary, "accountId" | "folderId">,
  folders: Folders,
): FolderRole | undefined {
  return folders[accountId]?.find((folder) => folder.id === folderId)?.role;
}

/**
 * The same for the message's tools. They offer to delete mail permanently where the user sees that it is in Trash or
 * Spam. If another device puts the open message there, it stays listed where it was, and so do its tools: the user may
 * be pressing Delete at that moment.
 */
export function roleForTools(
  message: MessageSummary,
  { folders, keptOpenMessage }: Pick<ViewState, "folders" | "keptOpenMessage">,
): FolderRole | undefined {
  const role = messageRole(message, folders);
  if (!isTrashOrSpam(role) || keptOpenMessage?.id !== message.id || keptOpenMessage.move.kind !== "folder")
    return role;
  return messageRole({ ...message, folderId: keptOpenMessage.move.from }, folders);
}

/** Whether a message is in a Drafts folder and marked as a draft. */
export function isDraftRow(message: MessageSummary, folders: Folders): boolean {
  return message.flags.draft && messageRole(message, folders) === "drafts";
}

/**
 * Whether opening a row continues the letter. One that is being sent can't be changed any more, and one without a mark may
 * be a sent letter that was moved to Drafts.
 */
export const isOpenedForEditing = (message: MessageSummary, folders: Folders): boolean =>
  isDraftRow(message, folders) && message.outgoing?.at !== null;

/** A folder's name in the language of the page. */
export function folderLabel(folder: Pick<Folder, "name" | "role"> | undefined): string {
  if (!folder) return t("folder.custom");
  return folder.role === "custom" ? folder.name : t(`folder.${folder.role}`);
}

/**
 * The same for a choice among folders. If the account has several of the name, as with one for each year, the parents follow
 * it. Folders that aren't offered count as well: a shared mailbox's "Sent", which others read, must not look like one's own.
 */
export function folderChoiceLabel(folder: Folder, folders: Folders): string {
  const label = folderLabel(folder);
  const isUnique = (folders[folder.accountId] ?? []).every(
    (other) => other.id === folder.id || folderLabel(other) !== label,
  );
  const parents = folder.path.slice(0, -folder.name.length - 1);
  return isUnique || !parents ? label : `${label} (${parents})`;
}
