import type { Folder } from "../../../common/records/accounts";
import type { MailMarks } from "../../../common/records/outbox";
import { MailboxRebuiltError } from "../../mailProvider";
import { isUid } from "../uids";
import { PendingChanges } from "./pendingChanges";
import type { WorkerContext } from "./workerContext";

/** The messages that an outbox row refers to, as parallel lists. */
interface NamedMail extends MailMarks {
  ids: readonly string[];
  remoteIds: readonly string[];
}

/** The UID for each position; undefined for a message that isn't on the server. */
type FoundUids = (string | undefined)[];

interface Search {
  /** Finding nothing is better than another message with the same Message-ID. */
  exactly?: boolean;
  /** The ids aren't rows, as for copies of drafts, so only the Message-ID can identify the mail. */
  byMessageId?: boolean;
}

/**
 * Changes mail on the server. If a UID is unknown, or belongs to another message since the server renumbered
 * the folder, the message is found by its traits. A failed look-up fails the whole change, so that it is
 * retried.
 */
export async function withMailOnServer<T>(
  context: WorkerContext,
  folder: Folder,
  mail: NamedMail,
  work: (folder: Folder, uids: FoundUids) => Promise<T>,
  search: Search = {},
): Promise<T> {
  const counted = { ...folder, uidValidity: mail.uidValidity ?? folder.uidValidity };
  try {
    return await work(counted, await findUids(context, counted, mail, mail.remoteIds, search));
  } catch (error) {
    if (!(error instanceof MailboxRebuiltError)) throw error;
    // Only a sync can tell which of several similar messages is which row.
    if (context.db.getFolder(folder.id)?.uidValidity !== error.uidValidity) await context.syncFolder(folder);
    const renumbered = { ...folder, uidValidity: error.uidValidity };
    return work(renumbered, await findUids(context, renumbered, mail, [], search));
  }
}

async function findUids(
  { db, provider }: WorkerContext,
  folder: Folder,
  { ids, messageIds }: NamedMail,
  remoteIds: readonly string[],
  search: Search,
): Promise<FoundUids> {
  const uids: FoundUids = ids.map((_, at) => remoteIds[at]).map((id) => (id && isUid(id) ? id : undefined));
  const isCounted = db.getFolder(folder.id)?.uidValidity === folder.uidValidity;
  const pending = new PendingChanges(db, folder);
  for (const [at, id] of ids.entries()) {
    if (uids[at]) continue;
    const held = db.getMessage(id);
    if (!held) {
      // A row is only deleted once its mail has left the server. What a search finds now is another message.
      const messageId = search.byMessageId && messageIds?.[at];
      const found = messageId ? await provider.searchHeader(folder, "Message-ID", messageId) : [];
      uids[at] = found.filter((uid) => !uids.includes(uid)).at(-1);
      continue;
    }
    if (isCounted && held.folderId === folder.id && isUid(held.remoteId)) {
      // A sync of the folder has found it since.
      uids[at] = held.remoteId;
      continue;
    }
    const found = (await provider.findMail(folder, held, search)).map(({ remoteId }) => remoteId);
    const isOtherMail = (uid: string) => isCounted && (pending.holderOf(uid) ?? id) !== id;
    uids[at] = found.filter((uid) => !uids.includes(uid) && !isOtherMail(uid)).at(-1);
  }
  return uids;
}

export const present = (uids: FoundUids): string[] => uids.filter((uid) => uid !== undefined);
