import { firstLine, isConnectionError } from "../../../common/errors";
import type { DeletePayload } from "../../../common/records/outbox";
import { messageOf, type WorkerContext } from "./workerContext";

const GIVE_UP_AFTER = 5;

/** Mail that is to be gone for good, but is not, must not stay hidden in silence. */
export class DeleteRefusals {
  /** How often the server refused, by row of the outbox; 0 when it could only not be reached. */
  private readonly counts = new Map<string, number>();

  constructor(private readonly context: WorkerContext) {}

  forget(rowId: string): void {
    this.counts.delete(rowId);
  }

  /** After some refusals the mail is shown again and its row is gone. */
  note(rowId: string, { folderId, ids }: DeletePayload, error: unknown): void {
    const { events, accountId } = this.context;
    const count = ids.length;
    const detail = firstLine(messageOf(error));
    const before = this.counts.get(rowId);
    const tell = (gaveUp: boolean) => events.onDeleteFailed?.(accountId, { folderId, count, gaveUp, detail });

    if (isConnectionError(error)) {
      if (before !== undefined) return;
      this.counts.set(rowId, 0);
      tell(false);
      return;
    }
    const refusals = (before ?? 0) + 1;
    const gaveUp = refusals >= GIVE_UP_AFTER;
    this.counts.set(rowId, refusals);
    if (gaveUp) this.giveUp(rowId, folderId, ids);
    if (refusals === 1 || gaveUp) tell(gaveUp);
    const what = count === 1 ? "a message" : `${count} messages`;
    this.context.report(`Couldn't delete ${what} forever: ${detail}`);
  }

  private giveUp(rowId: string, folderId: string, ids: string[]): void {
    const { db } = this.context;
    this.forget(rowId);
    db.removeOutbox(rowId);
    db.setFlags(ids, { deleted: false });
    this.context.folderChanged({ id: folderId });
  }
}
