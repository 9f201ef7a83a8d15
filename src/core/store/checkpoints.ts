import { statSync } from "node:fs";
import { onThread } from "../threads/workThread";
import { FREE, type Log, RUNNING, STOPPED } from "./checkpointState";
import type { CheckpointWork } from "./checkpointThread";

/** The size of the log from which it is worth folding in. */
const WORTHWHILE_BYTES = 4 * 1024 * 1024;
/** SQLite cuts the log back to this when it starts over. */
export const LOG_AT_REST_BYTES = WORTHWHILE_BYTES / 2;
/**
 * From this size on, long writes wait: the log can't start over while it grows, and cutting back a large one holds up
 * the next write, by some 0.8 ms for each MB.
 */
const MOST_BYTES = 12 * 1024 * 1024;
/** The longest that a timer takes. A thread ended while it folds would leave `stop` waiting for ever. */
const NO_LIMIT_MS = 2 ** 31 - 1;

/**
 * Folds the write-ahead log into the database on a thread of its own. SQLite would do it at the end of some
 * write, and the window would stand still meanwhile.
 */
export class Checkpoints {
  private readonly log: Log;
  private readonly thread: CheckpointWork;
  private folding: Promise<void> | null = null;

  /** `script` is the built `checkpointThread.ts`; the pragmas open the encrypted file. */
  constructor(script: string, path: string, pragmas: readonly string[]) {
    this.log = { path, pragmas, state: new Int32Array(new SharedArrayBuffer(4)) };
    this.thread = onThread<CheckpointWork>(script, NO_LIMIT_MS);
  }

  /** Call after a write. */
  written(): void {
    if (this.logBytes() >= WORTHWHILE_BYTES) this.thread.foldSoon(this.log).catch(warn);
  }

  /** Resolves when there is room for more in the log. All calls meanwhile wait for the same. */
  async room(): Promise<void> {
    if (this.logBytes() < MOST_BYTES) return;
    this.folding ??= this.foldIn().finally(() => {
      this.folding = null;
    });
    await this.folding;
  }

  private async foldIn(): Promise<void> {
    try {
      while (!(await this.thread.fold(this.log)));
    } catch (error) {
      // Writing goes on: a large log is better than none.
      warn(error);
    }
  }

  private logBytes(): number {
    return statSync(`${this.log.path}-wal`, { throwIfNoEntry: false })?.size ?? 0;
  }

  /** Waits for a running one; the database can be closed afterwards. */
  stop(): void {
    const { state } = this.log;
    while (Atomics.compareExchange(state, 0, FREE, STOPPED) === RUNNING) Atomics.wait(state, 0, RUNNING);
  }
}

const warn = (error: unknown) => console.warn("[store] the log is folded in later:", error);
