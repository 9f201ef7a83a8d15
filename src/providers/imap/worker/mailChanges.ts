import type {
  DeletePayload,
  MovePayload,
  OutboxPayload,
  SetFlagsPayload,
} from "../../../common/records/outbox";
import { present, withMailOnServer } from "./mailOnServer";
import type { WorkerContext } from "./workerContext";

export async function setFlags(context: WorkerContext, payload: SetFlagsPayload): Promise<void> {
  const folder = context.db.getFolder(payload.folderId);
  if (!folder) return;
  await withMailOnServer(context, folder, payload, (counted, uids) =>
    context.provider.setFlags(counted, present(uids), payload.patch),
  );
}

/** The local rows go only now, since a sync would take the mail for new while it is still there. */
export async function deleteForGood(context: WorkerContext, payload: DeletePayload): Promise<void> {
  const { db, provider } = context;
  const folder = db.getFolder(payload.folderId);
  if (!folder) return;
  await withMailOnServer(context, folder, payload, async (counted, uids) => {
    const unfindable = payload.ids.some(
      (id, at) => !uids[at] && !payload.messageIds?.[at] && db.getMessage(id)?.messageId === null,
    );
    if (unfindable) throw new Error(`The server has not told where the mail in ${folder.name} is`);
    await provider.delete(counted, present(uids));
  });
  const held = payload.ids.filter((id) => db.getMessage(id)?.folderId === folder.id);
  await context.deleteMessages(held);
  context.folderChanged(folder);
}

export type MailChange = SetFlagsPayload | MovePayload | DeletePayload;

export function isMailChange(payload: { kind: OutboxPayload["kind"] }): payload is MailChange {
  return payload.kind === "setFlags" || payload.kind === "move" || payload.kind === "delete";
}
