import { nextTurn, processInTurns } from "../../core/turns";
import { type EngineContext, inBackground } from "../context";

const CHANGE_BATCH_MIN = 50;
const ANNOUNCE_MS = 200;

/** Long work on mail, in steps. The window is told about changed folders now and then, not after every step. */
export class StepRunner {
  /** Changed folders that the window doesn't know about yet, with their accounts. */
  private readonly changed = new Map<string, string>();
  private lastEventAt = 0;

  constructor(private readonly context: EngineContext) {}

  /** Changes the items in batches small enough not to hold up the window. */
  async changeInBatches<T>(items: readonly T[], change: (part: T[]) => unknown): Promise<void> {
    const step = (part: T[]) => {
      this.context.deferFolderEvents(this.changed, () => change(part));
      if (performance.now() - this.lastEventAt > ANNOUNCE_MS) inBackground(() => this.announceFolders());
    };
    await processInTurns(items, CHANGE_BATCH_MIN, step, () => this.context.store.waitForWriteTurn());
  }

  async run(step: () => unknown): Promise<void> {
    await this.context.store.waitForWriteTurn();
    await this.context.deferFolderEvents(this.changed, step);
    if (performance.now() - this.lastEventAt > ANNOUNCE_MS) await this.announceFolders();
  }

  async runAll(steps: readonly (() => unknown)[]): Promise<void> {
    for (const step of steps) await this.run(step);
    await this.announceFolders();
  }

  /**
   * Announces the remaining folders. Counting a large folder takes as long as a step, so each gets a turn of its own.
   */
  async announceFolders(): Promise<void> {
    this.lastEventAt = performance.now();
    // Folders that change again meanwhile are announced next time.
    for (const [folderId, accountId] of [...this.changed]) {
      await nextTurn();
      if (this.changed.delete(folderId)) this.context.announceFolderChange(accountId, folderId);
    }
  }
}
