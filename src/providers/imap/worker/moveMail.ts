import type { Folder } from "../../../common/records/accounts";
import type { MovePayload } from "../../../common/records/outbox";
import { isView } from "../../../core/mail/views";
import { isMailChange } from "./mailChanges";
import { present, withMailOnServer } from "./mailOnServer";
import { findPlaces, notePlace } from "./places";
import type { WorkerContext } from "./workerContext";

const RECORDED_AT_LEAST = 10;

/** Moves mail on the server and stores its new UIDs, which later changes need. */
export async function moveMail(context: WorkerContext, rowId: string, payload: MovePayload): Promise<void> {
  const { db, provider } = context;
  const source = db.getFolder(payload.fromFolderId);
  const destination = db.getFolder(payload.toFolderId);
  if (!source || !destination) return;

  const newUids = await copiesOfEarlierTry(context, rowId, destination, payload);
  const moveRest = async (counted: Folder, uids: (string | undefined)[]) => {
    const isCopied = (_: unknown, at: number) => newUids.has(payload.ids[at] ?? "");
    await provider.delete(counted, present(uids.filter(isCopied)));
    const rest = uids.filter((uid, at) => !isCopied(uid, at));
    const moved = await provider.move(counted, present(rest), destination);
    for (const [at, id] of payload.ids.entries()) {
      const uid = moved.get(uids[at] ?? "");
      if (uid) newUids.set(id, uid);
    }
  };
  await withMailOnServer(context, source, payload, moveRest, { exactly: newUids.size > 0 });
  // If this fails, the next sync of the destination finds them.
  await findUnnamed(context, destination, payload, newUids).catch(() => {});
  await db.writeInTurns([...newUids], RECORDED_AT_LEAST, (batch) => {
    for (const [id, uid] of batch) notePlace(context, id, destination, uid);
  });
  followMove(context, rowId, destination, newUids);
}

/** Some servers can only move by copying and then deleting; a lost connection or a crash can come in between. */
async function copiesOfEarlierTry(
  context: WorkerContext,
  rowId: string,
  destination: Folder,
  payload: MovePayload,
): Promise<Map<string, string>> {
  const { db, provider } = context;
  const copies = new Map<string, string>();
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
  const isOurs = (uid: string, isHeld: boolean) =>
    copiesUnder === uidValidity ? Number(uid) >= copiesFrom : !isHeld;
  await findUnnamed(context, destination, payload, copies, isOurs);
  return copies;
}

/** Not every server reports the new UIDs, and the reply can get lost with the connection. */
async function findUnnamed(
  context: WorkerContext,
  destination: Folder,
  { ids }: MovePayload,
  newUids: Map<string, string>,
  // A view such as "All Mail" already shows the mail that is moved into it.
  mayTake = (_uid: string, isHeld: boolean) => !isHeld || isView(destination),
): Promise<void> {
  const unnamed = context.db.getMessages(ids.filter((id) => !newUids.has(id)));
  const taken = new Set(newUids.values());
  const isFree = (uid: string, isHeld: boolean) => !taken.has(uid) && mayTake(uid, isHeld);
  for (const [id, { remoteId }] of await findPlaces(context, destination, unnamed, isFree)) {
    newUids.set(id, remoteId);
  }
}

/** Updates rows queued after a move with its new UIDs. Each UID is valid until its message moves again. */
function followMove(
  { db, accountId }: WorkerContext,
  rowId: string,
  destination: Folder,
  newUids: ReadonlyMap<string, string>,
): void {
  if (newUids.size === 0) return;
  const rows = db.listOutbox(accountId);
  const behind = rows.slice(rows.findIndex(({ id }) => id === rowId) + 1);
  const valid = new Map(newUids);
  for (const { id, payload } of behind) {
    if (!payload || !isMailChange(payload)) continue;
    const folderId = payload.kind === "move" ? payload.fromFolderId : payload.folderId;
    if (folderId !== destination.id) continue;
    const remoteIds = payload.remoteIds.map((old, at) => valid.get(payload.ids[at] ?? "") ?? old);
    if (payload.kind === "move") for (const moved of payload.ids) valid.delete(moved);
    if (payload.uidValidity && payload.uidValidity !== destination.uidValidity) continue;
    if (remoteIds.some((remoteId, at) => remoteId !== payload.remoteIds[at])) {
      db.updateOutboxPayload(id, { ...payload, remoteIds });
    }
  }
}
