import { nextTurn } from "../../core/turns";
import type { EngineContext } from "./context";

/** What the store changes without keeping the window waiting. */
export const CHANGED_AT_ONCE = 50;
const ANNOUNCE_MS = 200;

/** Long work on mail, in steps. The window hears of changed folders now and then, not after every step. */
export class Steps {
  /** Folders, with their accounts, of whose changes the window has not heard yet. */
  private readonly changed = new Map<string, string>();
  private announcedAt = 0;

  constructor(private readonly context: EngineContext) {}

  async take(step: () => unknown): Promise<void> {
    await this.context.gatherChanges(this.changed, step);
    await nextTurn();
    if (performance.now() - this.announcedAt > ANNOUNCE_MS) await this.end();
  }

  /** Tells of what is left. Counting a large folder anew takes as long as a step, so each has a turn of its own. */
  async end(): Promise<void> {
    for (const [folderId, accountId] of this.changed) {
      this.changed.delete(folderId);
      this.context.folderChanged(accountId, folderId);
      await nextTurn();
    }
    this.announcedAt = performance.now();
  }
}
