import type { Folder } from "../../../common/records/accounts";
import { entriesOf, type MovePayload, withEntries } from "../../../common/records/outbox";
import { isVirtualFolder } from "../../../common/virtualFolders";
import { isMailChange, sourceFolderIdOf } from "./mailChanges";
import { uidsOf, withCurrentNumbers, withResolvedUids } from "./mailOnServer";
import { assignUid, findOnServer } from "./rowUids";
import { storeFetched } from "./storeFetched";
import type { WorkerContext } from "./workerContext";

const ASSIGN_BATCH_MIN = 10;

/** The UIDs of moved mail in its new folder, by local id. */
type NewUids = Map<string, string>;

/** Moves mail on the server and stores its new UIDs, which later changes need. */
export async function moveMail(context: WorkerContext, rowId: string, payload: MovePayload): Promise<void> {
  const { db, provider } = context;
  const source = db.getFolder(payload.fromFolderId);
  const destination = db.getFolder(payload.toFolderId);
  if (!source || !destination) return;
  if (payload.isUnconfirmed)
    return moveMail(context, rowId, await confirmRows(context, rowId, source, payload));

  const newUids = await findEarlierCopies(context, rowId, destination, payload);
  const oldUids = await withResolvedUids(
    context,
    source,
    payload,
    async (numberedSource, mail) => {
      // `numberedSource` is the source with the UIDVALIDITY that these UIDs belong to.
      const originals = mail.filter(({ id }) => newUids.has(id));
      const unmoved = mail.filter(({ id }) => !newUids.has(id));
      await provider.delete(numberedSource, uidsOf(originals));
      const moved = await provider.move(numberedSource, uidsOf(unmoved), destination);
      for (const { id, uid } of unmoved) {
        const newUid = moved.get(uid);
        if (newUid) newUids.set(id, newUid);
      }
      return uidsOf(mail);
    },
    // `exactly`: another message with the same Message-ID must not be deleted as an original.
    { exactly: newUids.size > 0 },
  );
  // If this fails, the next sync of the destination finds them.
  await findUnreportedUids(context, destination, payload, newUids).catch(() => {});
  await db.writeInTurns([...newUids], ASSIGN_BATCH_MIN, (batch) => {
    for (const [id, uid] of batch) assignUid(context, id, destination, uid);
  });
  updateLaterChanges(context, rowId, destination, newUids);
  // "All Mail" still shows the mail under its old UID, and so does Sent at Gmail.
  const isSentLabel = source.role === "sent" && provider.capabilityFlags()?.gmailExt;
  if (!isVirtualFolder(source) && !isSentLabel) return;
  await storeFetched(context, source, await provider.fetchEnvelopes(source, oldUids.map(Number)));
  context.recountAndNotify(source);
}

/** Shows the rows whose mail is in the folder, and deletes the others. What is left is an ordinary move. */
async function confirmRows(context: WorkerContext, rowId: string, source: Folder, payload: MovePayload) {
  const { db } = context;
  const { ids } = payload;
  const found = await findOnServer(context, source, db.getMessages(ids), () => true);
  await context.deleteMessages(ids.filter((id) => !found.has(id)));
  db.setFlags(ids, { deleted: false });
  for (const folder of db.listFoldersContaining(ids)) context.recountAndNotify(folder);
  const remoteIds = ids.map((id) => found.get(id)?.remoteId ?? "");
  const move = { ...payload, remoteIds, isUnconfirmed: false };
  // A retry must not look for mail that has left the folder since.
  db.updateOutboxPayload(rowId, move);
  return move;
}

/**
 * Some servers can only move by copying and then deleting. If a lost connection or a crash came in between, this finds
 * the copies that an earlier try has made.
 */
async function findEarlierCopies(
  context: WorkerContext,
  rowId: string,
  destination: Folder,
  payload: MovePayload,
): Promise<NewUids> {
  const { db, provider } = context;
  const copies: NewUids = new Map();
  await provider.connect();
  if (provider.capabilityFlags()?.move !== false) return copies;
  const { copiesFrom, copiesUnder } = payload;
  const { uidNext, uidValidity } = await provider.peekFolder(destination);
  if (!copiesFrom) {
    // This is the first try. Record the next UID, so that a retry can tell which copies are ours.
    db.updateOutboxPayload(rowId, { ...payload, copiesFrom: uidNext ?? 1, copiesUnder: uidValidity });
    return copies;
  }
  // A sync may have stored a copy as new mail, so its UID alone decides, unless the folder was renumbered since.
  const isOurs = (uid: string, isStored: boolean) =>
    copiesUnder === uidValidity ? Number(uid) >= copiesFrom : !isStored;
  await withCurrentNumbers(context, destination, (numbered) =>
    findUnreportedUids(context, numbered, payload, copies, isOurs),
  );
  return copies;
}

/** Adds the missing UIDs. Not every server reports them, and the reply can get lost with the connection. */
async function findUnreportedUids(
  context: WorkerContext,
  destination: Folder,
  { ids }: MovePayload,
  newUids: NewUids,
  // A view such as "All Mail" already shows the mail that is moved into it.
  isCandidate = (_uid: string, isStored: boolean) => !isStored || isVirtualFolder(destination),
): Promise<void> {
  const missing = context.db.getMessages(ids.filter((id) => !newUids.has(id)));
  const taken = new Set(newUids.values());
  const canTake = (uid: string, isStored: boolean) => !taken.has(uid) && isCandidate(uid, isStored);
  for (const [id, { remoteId }] of await findOnServer(context, destination, missing, canTake)) {
    newUids.set(id, remoteId);
  }
}

/** Rows queued after a move get the new UIDs. Each UID is valid until its message moves again. */
function updateLaterChanges(
  { db, accountId }: WorkerContext,
  rowId: string,
  destination: Folder,
  newUids: ReadonlyMap<string, string>,
): void {
  if (newUids.size === 0) return;
  const rows = db.listOutbox(accountId);
  const later = rows.slice(rows.findIndex(({ id }) => id === rowId) + 1);
  const valid = new Map(newUids);
  for (const { id, payload } of later) {
    if (!payload || !isMailChange(payload) || sourceFolderIdOf(payload) !== destination.id) continue;
    const isOutdated = payload.uidValidity && payload.uidValidity !== destination.uidValidity;
    if (!isOutdated && payload.ids.some((mailId) => valid.has(mailId))) {
      const mail = entriesOf(payload).map((entry) => ({
        ...entry,
        remoteId: valid.get(entry.id) ?? entry.remoteId,
      }));
      db.updateOutboxPayload(id, withEntries(payload, mail));
    }
    if (payload.kind === "move") for (const moved of payload.ids) valid.delete(moved);
  }
}
