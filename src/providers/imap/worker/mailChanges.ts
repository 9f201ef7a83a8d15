import type {
  DeletePayload,
  MailLists,
  MovePayload,
  OutboxPayload,
  SetFlagsPayload,
} from "../../../common/records/outbox";
import { isUid } from "../uids";
import { uidsOf, withResolvedUids } from "./mailOnServer";
import type { WorkerContext } from "./workerContext";

export async function setFlags(context: WorkerContext, payload: SetFlagsPayload): Promise<void> {
  const { db, provider } = context;
  const { folderId, patch } = payload;
  // `source` is the folder with the UIDVALIDITY that the UIDs belong to.
  const setFlagsIn = async (id: string, mail: MailLists) => {
    const folder = db.getFolder(id);
    if (!folder) return;
    await withResolvedUids(context, folder, mail, (source, found) =>
      provider.setFlags(source, uidsOf(found), patch),
    );
  };
  // Another client may have moved some of the mail, and a sync may have found it in its new folder.
  const strays = db
    .listLocationsOutsideFolder(folderId, payload.ids)
    .filter(({ remoteId }) => isUid(remoteId));
  for (const { id, folderId, remoteId } of strays) {
    await setFlagsIn(folderId, { ids: [id], remoteIds: [remoteId] });
  }
  await setFlagsIn(folderId, payload);
}

/** Local rows are deleted last, since a sync would treat the mail as new while it is still on the server. */
export async function deleteMail(context: WorkerContext, payload: DeletePayload): Promise<void> {
  const { db, provider } = context;
  const folder = db.getFolder(payload.folderId);
  if (!folder) return;
  // Mail that is gone locally has already left the server. Searching for it could only find a different
  // message.
  const stored = payload.ids.filter((id) => db.getMessage(id)?.folderId === folder.id);
  await withResolvedUids(context, folder, payload, (source, mail) => provider.delete(source, uidsOf(mail)), {
    // Another message with the same Message-ID must not be deleted instead.
    exactly: true,
  });
  await context.deleteMessages(stored);
  context.recountAndNotify(folder);
}

export type MailChange = SetFlagsPayload | MovePayload | DeletePayload;

export function isMailChange(payload: { kind: OutboxPayload["kind"] }): payload is MailChange {
  return payload.kind === "setFlags" || payload.kind === "move" || payload.kind === "delete";
}

/** The folder that the mail is in, or was in before the move. */
export const sourceFolderIdOf = (change: MailChange): string =>
  change.kind === "move" ? change.fromFolderId : change.folderId;
