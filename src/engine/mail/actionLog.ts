import type { Inverse } from "../undoStack";

/** What an action did. It is filled while the action runs, so that nothing is missing if it fails halfway. */
export class ActionLog {
  /** How to undo each finished step, and the number of messages that the step changed. */
  readonly undo: { inverse: Inverse; count: number }[] = [];
  /** Messages that stay where they are, because their account has no such folder. */
  noDestinationCount = 0;
  /** Letters that can't be deleted any more, since they are being sent. */
  beingSentCount = 0;
  /** Letters that stay in Drafts, where they are being written. */
  beingWrittenCount = 0;

  addUndo(inverse: Inverse, count: number): void {
    this.undo.push({ inverse, count });
  }
}
