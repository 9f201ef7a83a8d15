import { setTimeout as sleep } from "node:timers/promises";
import type { Folder } from "../../common/records/accounts";
import type { MessageFlagPatch } from "../../common/records/requests";
import { invertPatch } from "../../core/bulk/bulkOps";
import type { MailDb } from "../../core/mailDb";
import { filterInTurns } from "../../core/turns";
import { isUid } from "../../providers/imap/uids";
import { PendingChanges } from "../../providers/imap/worker/pendingChanges";
import type { EngineContext } from "../context";
import type { ActionLog } from "./actionLog";

const LISTING_MS = 8000;

/** The mail of a folder that only its server holds. */
export interface ServerOnlyMail {
  folderId: string;
  accountId: string;
  uidValidity: number | null;
  uidNext: number | null;
  count: number;
}

/**
 * The UIDs that have no local message, newest first. Excludes messages that have just been moved out, and mail that
 * arrived after the count.
 */
async function serverOnlyUids(
  store: MailDb,
  folder: Folder,
  uids: readonly number[],
  uidNextAtCount: number | null,
): Promise<number[]> {
  const stored = await store.listRemoteIds(folder.id);
  const pending = new PendingChanges(store, folder);
  const isKnown = (uid: number) =>
    stored.has(String(uid)) || pending.isMovedOut(String(uid)) || pending.mayBeMovedIn(uid);
  const existedAtCount = (uid: number) => uidNextAtCount === null || uid < uidNextAtCount;
  const found = await filterInTurns(
    uids,
    (uid) => Number.isInteger(uid) && uid > 0 && existedAtCount(uid) && !isKnown(uid),
  );
  return [...new Set(found)].sort((a, b) => b - a);
}

/** Filters out mail that was moved out of the folder locally but not yet on the server. */
export function withoutMovedOut(store: MailDb, folder: Folder, uids: readonly number[]): number[] {
  const pending = new PendingChanges(store, folder);
  return uids.filter((uid) => !pending.isMovedOut(String(uid)));
}

/** Null when the server doesn't reply in time: a slow account must not hold up the others. */
export async function countServerOnly(
  context: EngineContext,
  folder: Folder,
): Promise<ServerOnlyMail | null> {
  const worker = context.workers.get(folder.accountId);
  const listing = await Promise.race([
    worker?.remoteUids(folder.id).catch(() => null),
    sleep(LISTING_MS, null, { ref: false }),
  ]);
  if (!listing) return null;
  const { uidValidity, uidNext } = listing;
  const { length: count } = await serverOnlyUids(context.store, folder, listing.uids, uidNext);
  return { folderId: folder.id, accountId: folder.accountId, uidValidity, uidNext, count };
}

/** Whether a message that is now stored locally was only on the server at the time of the count. */
export function wasServerOnly(
  { store }: EngineContext,
  counted: readonly ServerOnlyMail[],
  id: string,
): boolean {
  const message = store.getMessage(id);
  const mail = counted.find(({ folderId }) => folderId === message?.folderId);
  if (!message || !mail?.uidNext || !isUid(message.remoteId)) return false;
  const isSameGeneration = store.getFolder(mail.folderId)?.uidValidity === mail.uidValidity;
  return isSameGeneration && Number(message.remoteId) < mail.uidNext;
}

/** The UIDs that are still only on the server. Throws if the folder was renumbered since the count. */
export async function listUidsToChange(
  context: EngineContext,
  mail: ServerOnlyMail,
  patch: MessageFlagPatch | undefined,
): Promise<number[]> {
  const { store } = context;
  // Lists only mail that the patch would change: to mark mail as read, the unread mail.
  const listing = await context.worker(mail.accountId).remoteUids(mail.folderId, patch && invertPatch(patch));
  const folder = store.getFolder(mail.folderId);
  if (!listing || !folder) throw new Error("The server does not list the folder");
  if (mail.uidValidity !== null && listing.uidValidity !== mail.uidValidity) {
    throw new Error("The server has renumbered the folder");
  }
  return serverOnlyUids(store, folder, listing.uids, mail.uidNext);
}

/** Sets flags if given, otherwise moves the mail, otherwise deletes it permanently. */
export async function changeOnServer(
  context: EngineContext,
  { folderId, accountId, uidValidity }: ServerOnlyMail,
  uids: number[],
  patch: MessageFlagPatch | undefined,
  destination: Folder | null,
  log: ActionLog,
): Promise<void> {
  const worker = context.worker(accountId);
  if (patch) {
    await worker.remoteSetFlags(folderId, uids, patch, uidValidity);
    log.addUndo(
      () => context.worker(accountId).remoteSetFlags(folderId, uids, invertPatch(patch), uidValidity),
      uids.length,
    );
  } else if (destination) {
    const moved = await worker.remoteMove(folderId, uids, destination.id, uidValidity);
    const newUids = [...moved.values()].map(Number).filter((uid) => uid > 0);
    log.addUndo(async () => {
      const currentWorker = context.worker(accountId);
      await currentWorker.remoteMove(destination.id, newUids, folderId, destination.uidValidity);
      context.emit("messages:changed", { accountId, folderId });
      context.emit("messages:changed", { accountId, folderId: destination.id });
    }, newUids.length);
    // Undo must not claim to have brought these back.
    const lost = () => Promise.reject(new Error("The server did not tell where it put the mail"));
    log.addUndo(lost, uids.length - newUids.length);
  } else {
    await worker.remoteDelete(folderId, uids, uidValidity);
  }
}
