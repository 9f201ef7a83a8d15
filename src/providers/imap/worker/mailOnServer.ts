import type { Folder } from "../../../common/records/accounts";
import { entriesOf, type MailEntry, type MailLists } from "../../../common/records/outbox";
import { MailboxRenumberedError } from "../../mailProvider";
import { isUid } from "../uids";
import { PendingChanges } from "./pendingChanges";
import type { WorkerContext } from "./workerContext";

/** A message of an outbox row that is on the server. */
export interface FoundMail {
  id: string;
  uid: string;
}

interface Search {
  /** Finding nothing is better than another message with the same Message-ID. */
  exactly?: boolean;
  /** The ids aren't rows, as for copies of drafts, so only the Message-ID can identify the mail. */
  byMessageId?: boolean;
}

/**
 * Changes mail on the server. If a UID is unknown, or belongs to another message since the server renumbered
 * the folder, the message is found by its traits. Mail that isn't on the server is left out. A failed look-up
 * fails the whole change, so that it is retried.
 */
export async function withResolvedUids<T>(
  context: WorkerContext,
  folder: Folder,
  mail: MailLists,
  work: (folder: Folder, found: FoundMail[]) => Promise<T>,
  search: Search = {},
): Promise<T> {
  const entries = entriesOf(mail);
  const asQueued = { ...folder, uidValidity: mail.uidValidity ?? folder.uidValidity };
  try {
    return await work(asQueued, await findUids(context, asQueued, entries, search));
  } catch (error) {
    if (!(error instanceof MailboxRenumberedError)) throw error;
    // Only a sync can tell which of several similar messages is which row.
    if (context.db.getFolder(folder.id)?.uidValidity !== error.uidValidity) await context.syncFolder(folder);
    const renumbered = { ...folder, uidValidity: error.uidValidity };
    const withoutUids = entries.map((entry) => ({ ...entry, remoteId: "" }));
    return work(renumbered, await findUids(context, renumbered, withoutUids, search));
  }
}

async function findUids(
  { db, provider }: WorkerContext,
  folder: Folder,
  entries: readonly MailEntry[],
  search: Search,
): Promise<FoundMail[]> {
  const isSameGeneration = db.getFolder(folder.id)?.uidValidity === folder.uidValidity;
  const pending = new PendingChanges(db, folder);
  const taken = new Set(entries.map(({ remoteId }) => remoteId).filter(isUid));

  const findUid = async ({ id, messageId }: MailEntry): Promise<string | undefined> => {
    const stored = db.getMessage(id);
    if (!stored) {
      // A row is only deleted once its mail has left the server. What a search finds now is another message.
      if (!search.byMessageId || !messageId) return undefined;
      const uids = await provider.searchHeader(folder, "Message-ID", messageId);
      return uids.filter((uid) => !taken.has(uid)).at(-1);
    }
    const isFoundBySync = isSameGeneration && stored.folderId === folder.id && isUid(stored.remoteId);
    if (isFoundBySync) return stored.remoteId;
    const isOtherMail = (uid: string) => isSameGeneration && (pending.rowIdWithUid(uid) ?? id) !== id;
    const uids = (await provider.findMail(folder, stored, search)).map(({ remoteId }) => remoteId);
    return uids.filter((uid) => !taken.has(uid) && !isOtherMail(uid)).at(-1);
  };

  const found: FoundMail[] = [];
  for (const entry of entries) {
    const uid = isUid(entry.remoteId) ? entry.remoteId : await findUid(entry);
    if (!uid) continue;
    taken.add(uid);
    found.push({ id: entry.id, uid });
  }
  return found;
}

export const uidsOf = (mail: readonly FoundMail[]): string[] => mail.map(({ uid }) => uid);
