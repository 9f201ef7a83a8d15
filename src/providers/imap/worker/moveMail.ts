import type { Folder } from "../../../common/records/accounts";
import type { MovePayload } from "../../../common/records/outbox";
import { inTurns } from "../../../core/turns";
import { isMailChange } from "./mailChanges";
import { present, withMailOnServer } from "./mailOnServer";
import type { WorkerContext } from "./workerContext";

const RECORDED_AT_LEAST = 10;

/** Moves mail on the server, and notes where there it has gone: what is done to it next needs its new UIDs. */
export async function moveMail(context: WorkerContext, rowId: string, payload: MovePayload): Promise<void> {
  const { db, provider } = context;
  const source = db.getFolder(payload.fromFolderId);
  const destination = db.getFolder(payload.toFolderId);
  if (!source || !destination) return;

  const newUids = await copiesOfEarlierTry(context, rowId, destination, payload);
  await withMailOnServer(context, source, payload, async (counted, uids) => {
    const isCopied = (_: unknown, at: number) => newUids.has(payload.ids[at] ?? "");
    await provider.delete(counted, present(uids.filter(isCopied)));
    const rest = uids.filter((uid, at) => !isCopied(uid, at));
    const moved = await provider.move(counted, present(rest), destination);
    for (const [at, id] of payload.ids.entries()) {
      const uid = moved.get(uids[at] ?? "");
      if (uid) newUids.set(id, uid);
    }
  });
  // Without an answer the next look into the destination tells.
  await findUnnamed(context, destination, payload, newUids).catch(() => {});
  await inTurns([...newUids], RECORDED_AT_LEAST, (batch) =>
    db.transaction(() => {
      for (const [id, uid] of batch) recordUid(context, id, destination, uid);
    }),
  );
  followMove(context, rowId, destination, newUids);
}

/** Some servers can move mail only by copying and then deleting it; a broken line or a crash can come between. */
async function copiesOfEarlierTry(
  context: WorkerContext,
  rowId: string,
  destination: Folder,
  payload: MovePayload,
): Promise<Map<string, string>> {
  const { db, provider } = context;
  const copies = new Map<string, string>();
  await provider.connect();
  if (provider.capabilityFlags?.()?.move !== false) return copies;
  const { copiesFrom } = payload;
  if (copiesFrom) {
    // A sync may have met a copy and taken it for new mail.
    await findUnnamed(context, destination, payload, copies, (uid) => Number(uid) >= copiesFrom);
    return copies;
  }
  // This is the first try: the next one will know by this which copies are ours.
  const peek = await provider.peekFolder?.(destination);
  if (peek?.uidNext) db.updateOutboxPayload(rowId, { ...payload, copiesFrom: peek.uidNext });
  return copies;
}

/** Not every server tells where moved mail went, and a broken line can swallow the answer. */
async function findUnnamed(
  { db, provider }: WorkerContext,
  destination: Folder,
  { ids, messageIds }: MovePayload,
  newUids: Map<string, string>,
  mayBe = (uid: string, id: string) => [null, id].includes(db.findByRemoteId(destination.id, uid)),
): Promise<void> {
  if (!provider.searchHeader || newUids.size === ids.length) return;
  const taken = new Set(newUids.values());
  for (const [at, id] of ids.entries()) {
    const messageId = messageIds?.[at] ?? db.getMessage(id)?.messageId;
    if (newUids.has(id) || !messageId) continue;
    const found = await provider.searchHeader(destination, "Message-ID", messageId);
    const uid = found.filter((each) => !taken.has(each) && mayBe(each, id)).at(-1);
    if (!uid) continue;
    newUids.set(id, uid);
    taken.add(uid);
  }
}

function recordUid({ db }: WorkerContext, id: string, destination: Folder, uid: string): void {
  const message = db.getMessage(id);
  if (!message) return;
  if (message.folderId !== destination.id) {
    // It has moved on here; the next move in the queue takes it from where it is now.
    db.setRemoteId(id, `${uid}:moved:${id.slice(0, 8)}`);
    return;
  }
  // A sync may have met the mail there first and taken it for new.
  const double = db.findByRemoteId(destination.id, uid);
  if (double && double !== id) {
    db.deleteMessages([double]);
    db.recountFolder(destination.id);
  }
  db.setRemoteId(id, uid);
}

/** Rows queued behind a move were written when nobody knew the UID that it would give. */
function followMove(
  { db, accountId }: WorkerContext,
  rowId: string,
  destination: Folder,
  newUids: ReadonlyMap<string, string>,
): void {
  if (newUids.size === 0) return;
  const rows = db.listOutbox(accountId);
  const behind = rows.slice(rows.findIndex(({ id }) => id === rowId) + 1);
  for (const { id, payload } of behind) {
    if (!payload || !isMailChange(payload)) continue;
    const folderId = payload.kind === "move" ? payload.fromFolderId : payload.folderId;
    if (folderId !== destination.id) continue;
    if (payload.uidValidity && payload.uidValidity !== destination.uidValidity) continue;
    const remoteIds = payload.remoteIds.map((old, at) => newUids.get(payload.ids[at] ?? "") ?? old);
    if (remoteIds.some((remoteId, at) => remoteId !== payload.remoteIds[at])) {
      db.updateOutboxPayload(id, { ...payload, remoteIds });
    }
  }
}
