import { firstLine, isConnectionError } from "../../../common/errors";
import type { DeletePayload, OutboxItem, OutboxPayload } from "../../../common/records/outbox";
import { nowIso } from "../../../core/ids";
import { classifySendError } from "../sendErrors";
import type { Delivery } from "./delivery";
import type { DraftCopies } from "./draftCopies";
import { joinAlike } from "./joinAlike";
import * as mailChanges from "./mailChanges";
import { messageOf, type WorkerContext } from "./workerContext";

const APPLIED_AT_ONCE = 50;
const TURN_OF_OTHERS_MS = 50;
const DELETE_GIVE_UP_ATTEMPTS = 5;

/** Carries the changes made here to the server, in the order in which they were made. */
export class OutboxReplay {
  private running: Promise<void> | null = null;
  private isQueued = false;
  private isLineBack = false;
  private retryTimer: NodeJS.Timeout | undefined;
  /** Refusals of permanent deletes, by row. */
  private readonly refusals = new Map<string, number>();

  constructor(
    private readonly context: WorkerContext,
    private readonly delivery: Delivery,
    private readonly drafts: DraftCopies,
  ) {}

  /** Resolves when everything that is due has been tried, also what was queued meanwhile. */
  run(): Promise<void> {
    this.isQueued = true;
    this.running ??= this.runWhileAsked().finally(() => {
      this.running = null;
    });
    return this.running;
  }

  /** What failed for want of a connection need not wait any longer. */
  lineIsBack(): Promise<void> {
    this.isLineBack = true;
    return this.run();
  }

  async stop(): Promise<void> {
    clearTimeout(this.retryTimer);
    await this.running;
  }

  private async runWhileAsked(): Promise<void> {
    let isUnfinished = false;
    while (this.isQueued && !this.context.isStopped) {
      this.isQueued = false;
      isUnfinished = await this.pass();
    }
    if (!this.context.isStopped) this.comeBack(isUnfinished);
  }

  /** Goes on after others had their turn, or else when the first of the failed rows is due again. */
  private comeBack(isUnfinished: boolean): void {
    clearTimeout(this.retryTimer);
    if (isUnfinished) {
      this.retryTimer = setTimeout(() => void this.run(), TURN_OF_OTHERS_MS);
      return;
    }
    const now = nowIso();
    const waiting = this.context.db
      .listOutbox(this.context.accountId)
      .map(({ notBefore }) => notBefore)
      .filter((notBefore) => notBefore > now)
      .sort();
    if (!waiting[0]) return;
    const delay = new Date(waiting[0]).getTime() - Date.now();
    this.retryTimer = setTimeout(() => void this.run(), delay + 1).unref();
  }

  /** True when there was more to do than one pass may. */
  private async pass(): Promise<boolean> {
    const { db, accountId } = this.context;
    const now = nowIso();
    const isLineBack = this.isLineBack;
    this.isLineBack = false;
    const blocked = new Set<string>();
    const mustWait = (payload: OutboxPayload | null) => keysOf(payload).some((key) => blocked.has(key));
    const block = (payload: OutboxPayload | null) => {
      for (const key of keysOf(payload)) blocked.add(key);
    };
    let applied = 0;
    for (const { id, payload: listed, notBefore, lastError } of db.listOutbox(accountId)) {
      if (this.context.isStopped || applied === APPLIED_AT_ONCE) break;
      const isDue = notBefore <= now || (isLineBack && isConnectionError(lastError));
      if (!isDue || mustWait(listed)) {
        block(listed);
        continue;
      }
      if (listed?.kind === "fileSent" && !this.delivery.hasLeft(listed)) continue;
      // Read only now: an earlier row may have changed or removed this one.
      const current = db.getOutbox(id);
      if (!current) continue;
      const item = joinAlike(db, current, mustWait);
      applied++;
      if (!(await this.carryOut(item))) block(item.payload);
    }
    if (applied > 0) this.context.report();
    return applied === APPLIED_AT_ONCE;
  }

  /** False when the row stays, to be tried again. */
  private async carryOut(item: OutboxItem): Promise<boolean> {
    const { id, payload } = item;
    try {
      if (payload) await this.apply(item, payload);
      this.context.db.removeOutbox(id);
      this.refusals.delete(id);
      return true;
    } catch (error) {
      // Closing the connection is no failure of the row.
      return !this.context.isStopped && this.settle(item, error);
    }
  }

  private async apply(item: OutboxItem, payload: OutboxPayload): Promise<void> {
    const { context } = this;
    switch (payload.kind) {
      case "setFlags":
        return mailChanges.setFlags(context, payload);
      case "move":
        return mailChanges.move(context, item.id, payload);
      case "delete":
        return mailChanges.deleteForGood(context, payload);
      case "send":
        return this.delivery.send(item, payload);
      case "fileSent":
        return this.delivery.fileCopy(item, payload);
      case "saveDraft":
        return this.drafts.push(item.id, payload);
      case "deleteDraft":
        return this.drafts.remove(payload);
    }
  }

  /** Decides what becomes of a failed row. True when it is over, false when it will be tried again. */
  private settle(item: OutboxItem, error: unknown): boolean {
    const { db } = this.context;
    const { id, payload } = item;
    if (payload?.kind === "send" || payload?.kind === "saveDraft") {
      const verdict = classifySendError(error);
      if (verdict === "too-big") {
        if (payload.kind === "send") this.delivery.tooBig(id, payload, error);
        else db.removeOutbox(id);
        return true;
      }
      if (verdict === "rejected" && payload.kind === "send") {
        this.delivery.refused(id, payload, error);
        return true;
      }
    }
    db.failOutbox(id, messageOf(error));
    if (payload?.kind === "delete") this.deleteFailed(id, payload, error);
    return false;
  }

  /** Mail that is to be gone for good, but is not, must not stay hidden in silence. */
  private deleteFailed(rowId: string, { folderId, ids }: DeletePayload, error: unknown): void {
    const { db, events, accountId } = this.context;
    const count = ids.length;
    const detail = firstLine(messageOf(error));
    const before = this.refusals.get(rowId);
    const tell = (gaveUp: boolean) => events.onDeleteFailed?.(accountId, { folderId, count, gaveUp, detail });

    if (isConnectionError(error)) {
      if (before !== undefined) return;
      this.refusals.set(rowId, 0);
      tell(false);
      return;
    }
    const refusals = (before ?? 0) + 1;
    const gaveUp = refusals >= DELETE_GIVE_UP_ATTEMPTS;
    this.refusals.set(rowId, refusals);
    if (gaveUp) {
      this.refusals.delete(rowId);
      db.removeOutbox(rowId);
      db.setFlags(ids, { deleted: false });
      this.context.folderChanged({ id: folderId });
    }
    if (refusals === 1 || gaveUp) tell(gaveUp);
    const what = count === 1 ? "a message" : `${count} messages`;
    this.context.report(`Couldn't delete ${what} forever: ${detail}`);
  }
}

/** Rows that share a key never overtake each other. */
function keysOf(payload: OutboxPayload | null): string[] {
  if (!payload) return [];
  if (mailChanges.isMailChange(payload)) return payload.ids.map((id) => `m:${id}`);
  if (payload.kind === "saveDraft" || payload.kind === "send" || payload.kind === "deleteDraft") {
    return payload.draftId ? [`d:${payload.draftId}`] : [];
  }
  return [];
}
