import { firstLine } from "../../../common/errors";
import { entriesOf, type OutboxItem, withEntries } from "../../../common/records/outbox";
import { isRefusal } from "./errorKinds";
import { isMailChange, type MailChange, sourceFolderIdOf } from "./mailChanges";
import { assignUid, findOnServer } from "./rowUids";
import { serverErrorText, type WorkerContext } from "./workerContext";

const REFUSALS_MAX = 5;
const REVERT_BATCH_MIN = 20;

/** Abandons changes that the server keeps refusing, so that they aren't shown as done or retried forever. */
export class Refusals {
  /** Number of refusals by outbox row; 0 when the server just couldn't be reached. */
  private readonly counts = new Map<string, number>();

  constructor(private readonly context: WorkerContext) {}

  clear(rowId: string): void {
    this.counts.delete(rowId);
  }

  /** After several refusals the row is dropped, and its mail is shown as it is on the server. */
  async recordOrGiveUp({ id, payload }: OutboxItem, error: unknown): Promise<void> {
    // Letters and their copies for Sent are retried without a limit: they may be stored nowhere else.
    if (!payload || payload.kind === "send" || payload.kind === "fileSent") return;
    const before = this.counts.get(id);
    if (!isRefusal(error)) {
      this.counts.set(id, before ?? 0);
      if (payload.kind === "delete" && before === undefined) this.emitFailure(payload, error, false);
      return;
    }
    const refusals = (before ?? 0) + 1;
    this.counts.set(id, refusals);
    const gaveUp = refusals >= REFUSALS_MAX;
    if (!isMailChange(payload)) {
      // The next change of the draft makes a new copy.
      if (gaveUp) this.drop(id);
      return;
    }
    if (gaveUp) await this.revert(id, payload);
    if (gaveUp || (payload.kind === "delete" && refusals === 1)) this.emitFailure(payload, error, gaveUp);
    if (payload.kind === "delete" && !payload.isAutomatic) this.showInStatus(payload, error);
  }

  private drop(rowId: string): void {
    this.clear(rowId);
    this.context.db.removeOutbox(rowId);
  }

  private emitFailure(change: MailChange, error: unknown, gaveUp: boolean): void {
    if (change.kind === "delete" && change.isAutomatic) {
      console.warn("[sync] automatic clean-up", error);
      return;
    }
    const { events, accountId } = this.context;
    events.onChangeFailed?.(accountId, {
      folderId: sourceFolderIdOf(change),
      count: change.ids.length,
      gaveUp,
      detail: firstLine(serverErrorText(error)),
      ...(change.kind !== "delete" && { change: change.kind }),
    });
  }

  private showInStatus({ ids }: MailChange, error: unknown): void {
    const what = ids.length === 1 ? "a message" : `${ids.length} messages`;
    this.context.reportStatus(`Couldn't delete ${what} forever: ${firstLine(serverErrorText(error))}`);
  }

  /** Later changes to this mail assumed that it had moved, so they are dropped, too. */
  private async revert(rowId: string, change: MailChange): Promise<void> {
    const { db } = this.context;
    const folder = db.getFolder(sourceFolderIdOf(change));
    const mail = db.getMessages(change.ids);
    const places = folder ? await findOnServer(this.context, folder, mail) : new Map();
    this.drop(rowId);
    this.dropLaterChanges(new Set(change.ids));
    if (!folder) return;
    if (change.kind === "delete") db.setFlags(change.ids, { deleted: false });
    const changed = new Set([folder.id, ...mail.map(({ folderId }) => folderId)]);
    await db.writeInTurns([...places], REVERT_BATCH_MIN, (batch) => {
      for (const [id, { remoteId, flags }] of batch) {
        if (db.getMessage(id)?.folderId !== folder.id) db.moveMessages([id], folder.id);
        assignUid(this.context, id, folder, remoteId);
        db.setFlags([id], { ...flags, deleted: false });
      }
    });
    for (const id of changed) this.context.recountAndNotify({ id });
  }

  private dropLaterChanges(ids: ReadonlySet<string>): void {
    const { db, accountId } = this.context;
    for (const { id, payload } of db.listOutbox(accountId)) {
      if (!payload || !isMailChange(payload)) continue;
      const rest = entriesOf(payload).filter((mail) => !ids.has(mail.id));
      if (rest.length === payload.ids.length) continue;
      if (rest.length === 0) this.drop(id);
      else db.updateOutboxPayload(id, withEntries(payload, rest));
    }
  }
}
