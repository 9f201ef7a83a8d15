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
  return withCurrentNumbers(context, asQueued, async (source) => {
    const withoutUids = entries.map((entry) => ({ ...entry, remoteId: "" }));
    const sought = source === asQueued ? entries : withoutUids;
    return work(source, await findUids(context, source, sought, search));
  });
}

/**
 * Some servers renumber a folder each time it is opened. Two folders that are needed in turns would then be opened
 * forever, so the rest is left to the next pass.
 */
export const RENUMBERED_TRIES = 3;

/** Runs `work`, and syncs the folder and starts again if the server has renumbered it since `folder` was read. */
export async function withCurrentNumbers<T>(
  context: WorkerContext,
  folder: Folder,
  work: (folder: Folder) => Promise<T>,
): Promise<T> {
  let current = folder;
  for (let triesLeft = RENUMBERED_TRIES; ; triesLeft--) {
    try {
      return await work(current);
    } catch (error) {
      if (!(error instanceof MailboxRenumberedError) || triesLeft === 1) throw error;
      const readUidValidity = () => context.db.getFolder(folder.id)?.uidValidity;
      // Only a sync can tell which of several similar messages is which row.
      if (readUidValidity() !== error.uidValidity) await context.syncFolder(folder);
      // The sync may have found the folder renumbered once more.
      current = { ...folder, uidValidity: readUidValidity() ?? error.uidValidity };
    }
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
