import type { FolderRole } from "../../common/records/accounts";

/** The tools that the list's toolbar offers for a folder. */
export function folderTools(role: FolderRole | null | undefined) {
  if (role === "trash") return ["deleteForever", "moveToInbox"] as const;
  if (role === "spam") return ["deleteForever", "notSpam"] as const;
  return ["archive", "delete", "snooze", "spam"] as const;
}
