import type { Folder } from "../../../common/records/accounts";
import type { MailMarks } from "../../../common/records/outbox";
import { MailboxRebuiltError } from "../../mailProvider";
import { isUid } from "../uids";
import type { WorkerContext } from "./workerContext";

/** Mail as an outbox row names it; the lists run in parallel. */
interface NamedMail extends MailMarks {
  ids: readonly string[];
  remoteIds: readonly string[];
}

/** The UID of each position; undefined for mail that is not there. */
type FoundUids = (string | undefined)[];

/**
 * Does something to mail on the server. Where a UID is not known yet, or means other mail since the
 * server renumbered the folder, the mail is found by its Message-ID. A failed look-up fails the
 * whole, so that it is tried again.
 */
export async function withMailOnServer<T>(
  context: WorkerContext,
  folder: Folder,
  mail: NamedMail,
  work: (folder: Folder, uids: FoundUids) => Promise<T>,
): Promise<T> {
  const counted = { ...folder, uidValidity: mail.uidValidity ?? folder.uidValidity };
  try {
    return await work(counted, await findUids(context, folder, mail, mail.remoteIds));
  } catch (error) {
    if (!(error instanceof MailboxRebuiltError)) throw error;
    const { uidValidity } = error;
    return work({ ...folder, uidValidity }, await findUids(context, folder, mail, []));
  }
}

async function findUids(
  { db, provider }: WorkerContext,
  folder: Folder,
  { ids, messageIds }: NamedMail,
  remoteIds: readonly string[],
): Promise<FoundUids> {
  const uids: FoundUids = ids.map((_, at) => remoteIds[at]).map((id) => (id && isUid(id) ? id : undefined));
  for (const [at, id] of ids.entries()) {
    if (uids[at]) continue;
    const messageId = messageIds?.[at] ?? db.getMessage(id)?.messageId;
    if (!messageId || !provider.searchHeader) continue;
    const found = await provider.searchHeader(folder, "Message-ID", messageId);
    uids[at] = found.filter((uid) => !uids.includes(uid)).at(-1);
  }
  return uids;
}

export const present = (uids: FoundUids): string[] => uids.filter((uid) => uid !== undefined);
