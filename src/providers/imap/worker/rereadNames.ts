import type { Folder } from "../../../common/records/accounts";
import type { MessageSummary } from "../../../common/records/messages";
import { isDamaged } from "../damagedNames";
import { isUid } from "../uids";
import type { WorkerContext } from "./workerContext";

/** Earlier versions stored some mail with an unreadable subject or unreadable names. It gets them when it is opened. */
export async function rereadNames(
  { db, provider }: WorkerContext,
  folder: Folder,
  message: MessageSummary,
): Promise<void> {
  if (!isDamaged(message) || !isUid(message.remoteId)) return;
  const [envelope] = await provider.fetchEnvelopes(folder, [Number(message.remoteId)]).catch(() => []);
  const stored = db.getMessage(message.id);
  if (!envelope || isDamaged(envelope) || stored?.remoteId !== message.remoteId) return;
  const { flags, threadId } = stored;
  db.upsertMessages([{ ...envelope, flags, threadId }]);
}
