import {
  Archive,
  FileText,
  Folder,
  Inbox,
  type LucideIcon,
  Send,
  ShieldAlert,
  Star,
  Trash2,
} from "lucide-react";
import type { FolderRole } from "../../common/records/accounts";

const ICONS: Partial<Record<FolderRole, LucideIcon>> = {
  inbox: Inbox,
  starred: Star,
  sent: Send,
  drafts: FileText,
  archive: Archive,
  spam: ShieldAlert,
  trash: Trash2,
};

export function folderIcon(role: FolderRole): LucideIcon {
  return ICONS[role] ?? Folder;
}
