import type { Folder, FolderRole } from "../../common/records/accounts";

/** The roles that the sidebar shows once for all accounts. */
export const UNIFIED_ROLES = ["inbox", "starred", "sent", "drafts", "archive", "spam", "trash"] as const;
export type UnifiedRole = (typeof UNIFIED_ROLES)[number];

export interface FolderNode {
  folder: Folder;
  children: FolderNode[];
}

export function isUnifiedRole(role: FolderRole): role is UnifiedRole {
  return (UNIFIED_ROLES as readonly string[]).includes(role);
}

function compareNodes(a: FolderNode, b: FolderNode): number {
  return a.folder.position - b.folder.position || a.folder.name.localeCompare(b.folder.name);
}

function buildTree(folders: readonly Folder[]): FolderNode[] {
  const nodes = new Map(folders.map((folder) => [folder.id, { folder, children: [] } as FolderNode]));
  const roots: FolderNode[] = [];
  for (const node of nodes.values()) {
    const parent = node.folder.parentId === null ? undefined : nodes.get(node.folder.parentId);
    (parent?.children ?? roots).push(node);
  }
  for (const { children } of nodes.values()) children.sort(compareNodes);
  return roots.sort(compareNodes);
}

/** An account's folder tree. With a single account, standard folders are left out: the unified rows show them. */
export function folderTree(folders: readonly Folder[], isOnlyAccount: boolean): FolderNode[] {
  return buildTree(folders).filter(
    ({ folder, children }) => !isOnlyAccount || children.length > 0 || !isUnifiedRole(folder.role),
  );
}
