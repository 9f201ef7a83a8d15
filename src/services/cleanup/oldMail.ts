import { isSameOrSubdomain } from "../../common/addresses";
import type { Account, Folder, FolderRole } from "../../common/records/accounts";
import { DAY_MS } from "../../common/time";

/** Decides which mail in Trash and Spam is old enough to delete. */

export const AUTO_DELETE_DAYS = 30;
const PURGE_ROLES: readonly FolderRole[] = ["trash", "spam"];

/** The day on which each UID was first seen in a folder. */
export interface FirstSeen {
  uidValidity: number | null;
  days: Record<string, number>;
}

export const dayOf = (time: number): number => Math.floor(time / DAY_MS);

const isUid = (uid: number) => Number.isInteger(uid) && uid > 0;

/** Whether the provider empties Trash and Spam itself. */
export function serverAutoDeletes({ provider, imap }: Pick<Account, "provider" | "imap">): boolean {
  const host = imap?.host.trim().toLowerCase() ?? "";
  return (
    provider === "gmail" || isSameOrSubdomain(host, "gmail.com") || isSameOrSubdomain(host, "googlemail.com")
  );
}

/** The folders to clean up; none where it isn't certain which folder is meant. */
export function autoDeleteFolders(folders: readonly Folder[]): {
  chosen: Folder[];
  skipped: { role: FolderRole; reason: string }[];
} {
  const chosen: Folder[] = [];
  const skipped: { role: FolderRole; reason: string }[] = [];
  for (const role of PURGE_ROLES) {
    const [folder, ...more] = folders.filter((each) => each.role === role);
    if (!folder) continue;
    const paths = [folder, ...more].map(({ remoteId }) => remoteId).join(", ");
    if (more.length > 0) {
      skipped.push({ role, reason: `${more.length + 1} folders look like ${role} (${paths})` });
    } else if (folder.remoteId.trim().toUpperCase() === "INBOX") {
      skipped.push({ role, reason: "the folder is INBOX" });
    } else chosen.push(folder);
  }
  return { chosen, skipped };
}

/** Records the folder's current mail. Mail that left and came back, or was renumbered, counts as new. */
export function trackFirstSeen(
  previous: FirstSeen | null,
  uids: readonly number[],
  uidValidity: number | null,
  today: number,
): FirstSeen {
  const known = previous?.uidValidity === uidValidity ? previous.days : {};
  const days = uids.filter(isUid).map((uid) => [uid, Math.min(known[uid] ?? today, today)]);
  return { uidValidity, days: Object.fromEntries(days) };
}

/** The mail that the server calls old and that has also been in the folder long enough, newest first. */
export function purgeCandidates({ days }: FirstSeen, old: readonly number[], today: number): number[] {
  const isDue = (uid: number) => isUid(uid) && today - (days[uid] ?? today) >= AUTO_DELETE_DAYS;
  return [...new Set(old.filter(isDue))].sort((a, b) => b - a);
}
