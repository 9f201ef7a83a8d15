import type { Folder } from "../../common/records/accounts";
import type { BulkOp, BulkProgress } from "../../common/records/bulk";
import { chunk, flagPatch, reachesServer } from "../../core/bulk/bulkOps";
import { newId } from "../../core/ids";
import { filterInTurns, nextTurn } from "../../core/turns";
import type { EngineContext } from "../context";
import type { LocalDrafts } from "../letters/localDrafts";
import type { Inverse } from "../undoStack";
import { ActionLog } from "./actionLog";
import { actOnMail } from "./actOnMail";
import { destinationOf, isMove } from "./changeMail";
import { changeOnServer, listUidsToChange, type ServerOnlyMail, wasServerOnly } from "./serverOnlyMail";
import { StepRunner } from "./stepRunner";
import { VirtualFolderCopies } from "./virtualFolderCopies";

const REPORT_MS = 100;

/** The selection at the time it was counted. */
export interface BulkSelection {
  ids: string[];
  /** The mail that the view holds now. */
  idsNow: () => Promise<string[]>;
  onServer: ServerOnlyMail[];
  total: number;
}

/** One action on everything that was selected, in steps, with one entry on the undo stack. */
export class BulkJob {
  readonly id = newId();
  private done = 0;
  private failed = 0;
  private readonly runner: StepRunner;
  private lastEventAt = 0;
  private undoSteps: { inverse: Inverse; count: number }[] = [];

  constructor(
    private readonly context: EngineContext,
    private readonly localDrafts: LocalDrafts,
    private readonly selection: BulkSelection,
    private readonly op: BulkOp,
    private total: number,
  ) {
    this.runner = new StepRunner(context);
  }

  async run(): Promise<void> {
    this.report("running");
    for (const mail of reachesServer(this.op) ? this.selection.onServer : []) {
      if (mail.count > 0) await this.changeServerOnly(mail);
    }
    const chosen = await this.idsToChange();
    // Folders such as "All Mail" show mail that is in another folder too. A move must take it only once.
    const copies = new VirtualFolderCopies(this.context, this.op, chosen);
    await this.runner.changeInBatches(chosen, (ids) => {
      this.changeLocal(copies.skipDuplicates(ids));
      this.advance(ids.length);
    });
    await this.runner.announceFolders();
    copies.syncVirtualFolders();
    if (this.op.kind === "label") this.context.emit("labels:changed", {});
    this.done = Math.max(this.done, this.total);
    if (this.op.kind !== "deleteForever") this.context.undo.push("Bulk", () => this.undo());
    this.report("done");
  }

  private report(phase: BulkProgress["phase"]): void {
    const { id: jobId, op, done, total, failed } = this;
    this.context.emit("bulk:progress", { jobId, op, phase, done, total, failed });
    this.lastEventAt = performance.now();
  }

  private advance(count: number, phase: BulkProgress["phase"] = "running"): void {
    this.done += count;
    if (performance.now() - this.lastEventAt > REPORT_MS) this.report(phase);
  }

  /** Skips mail that has left the view since the count. Includes counted mail that was downloaded since. */
  private async idsToChange(): Promise<string[]> {
    const { ids, idsNow, onServer } = this.selection;
    const counted = new Set(ids);
    const isSelected = (id: string) => counted.has(id) || wasServerOnly(this.context, onServer, id);
    return filterInTurns(await idsNow(), isSelected);
  }

  private changeLocal(ids: readonly string[]): void {
    const log = new ActionLog();
    try {
      // "skip": the mail of accounts without the destination folder stays where it is, and is counted in the log.
      actOnMail(this.context, this.localDrafts, ids, this.op, log, "skip");
    } catch (error) {
      console.warn("[main] bulk", error);
      this.failed += ids.length;
    }
    this.failed += log.noDestinationCount + log.beingSentCount + log.beingWrittenCount;
    this.addUndoSteps(log);
  }

  private addUndoSteps({ undo }: ActionLog): void {
    this.undoSteps.push(...undo.filter(({ count }) => count > 0));
  }

  /** Changes mail that was never downloaded directly on the server, by UID. */
  private async changeServerOnly(mail: ServerOnlyMail): Promise<void> {
    const { folderId, accountId, count } = mail;
    const destination = isMove(this.op) ? destinationOf(this.context, this.op, accountId) : null;
    const end = this.done + count;
    try {
      const uids = await this.uidsToChange(mail, destination);
      this.done = Math.max(this.done, end - uids.length);
      for (const part of chunk(uids)) await this.changePartOnServer(mail, part, destination);
    } catch (error) {
      console.warn("[main] bulk", error);
      this.failed += Math.max(0, end - this.done);
    }
    this.advance(Math.max(0, end - this.done));
    this.context.emit("messages:changed", { accountId, folderId });
    if (destination) this.context.emit("messages:changed", { accountId, folderId: destination.id });
  }

  /** The UIDs that still need the change. */
  private async uidsToChange(mail: ServerOnlyMail, destination: Folder | null): Promise<number[]> {
    const patch = flagPatch(this.op);
    if (!patch && !destination && this.op.kind !== "deleteForever") {
      throw new Error("There is no such folder");
    }
    return destination?.id === mail.folderId ? [] : listUidsToChange(this.context, mail, patch);
  }

  private async changePartOnServer(
    mail: ServerOnlyMail,
    uids: number[],
    destination: Folder | null,
  ): Promise<void> {
    const log = new ActionLog();
    try {
      await changeOnServer(this.context, mail, uids, flagPatch(this.op), destination, log);
    } catch (error) {
      console.warn("[main] bulk", error);
      this.failed += uids.length;
    }
    this.addUndoSteps(log);
    this.advance(uids.length);
    await nextTurn();
  }

  /** Undoes the steps in reverse order. A failed step doesn't stop the others, and can be retried. */
  private async undo(): Promise<void> {
    const steps = this.undoSteps.reverse();
    this.undoSteps = [];
    this.total = steps.reduce((sum, { count }) => sum + count, 0);
    this.done = 0;
    this.failed = 0;
    this.report("undoing");
    for (const step of steps) {
      await this.runner.run(step.inverse).catch((error) => {
        console.warn("[main] bulk undo", error);
        this.undoSteps.unshift(step);
        this.failed += step.count;
      });
      this.advance(step.count, "undoing");
    }
    await this.runner.announceFolders();
    if (this.op.kind === "label") this.context.emit("labels:changed", {});
    if (this.failed > 0) this.context.undo.push("Bulk", () => this.undo());
    this.report("undone");
  }
}
