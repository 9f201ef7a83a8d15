import { statSync } from "node:fs";
import { createThreadProxy } from "../workerThreads/workThread";
import { CHECKPOINTING, CLOSING, IDLE, type WriteAheadLog } from "./checkpointState";
import type { CheckpointWork } from "./checkpointThread";

/** The log size from which a checkpoint is worthwhile. */
const CHECKPOINT_BYTES_MIN = 4 * 1024 * 1024;
/** SQLite truncates the log file to this size when it begins to reuse it. */
export const TRUNCATED_LOG_BYTES = CHECKPOINT_BYTES_MIN / 2;
/**
 * Above this size, long writes wait for a checkpoint. The log can't be reused while they go on, and truncating a large
 * one delays the next write by about 0.8 ms per MB.
 */
const LOG_BYTES_MAX = 12 * 1024 * 1024;
/** Practically no time limit. If the thread were terminated during a checkpoint, `stop` would wait forever. */
const NO_TIMEOUT_MS = 2 ** 31 - 1;

/**
 * Runs checkpoints, which copy the write-ahead log into the database, on a thread of their own. Otherwise SQLite would
 * run them at the end of some write, which would freeze the window.
 */
export class Checkpoints {
  private readonly log: WriteAheadLog;
  private readonly thread: CheckpointWork;
  private runningCheckpoint: Promise<void> | null = null;

  /** `script` is the built `checkpointThread.ts`; the pragmas open the encrypted file. */
  constructor(script: string, path: string, pragmas: readonly string[]) {
    this.log = { path, pragmas, state: new Int32Array(new SharedArrayBuffer(4)) };
    this.thread = createThreadProxy<CheckpointWork>(script, NO_TIMEOUT_MS);
  }

  /** Call after a write. */
  afterWrite(): void {
    if (this.logBytes() >= CHECKPOINT_BYTES_MIN) this.thread.checkpointSoon(this.log).catch(warn);
  }

  /** Resolves when the log has room for more. Concurrent calls share one wait. */
  async waitForRoom(): Promise<void> {
    if (this.logBytes() < LOG_BYTES_MAX) return;
    this.runningCheckpoint ??= this.checkpointFully().finally(() => {
      this.runningCheckpoint = null;
    });
    await this.runningCheckpoint;
  }

  private async checkpointFully(): Promise<void> {
    try {
      while (!(await this.thread.checkpointNow(this.log)));
    } catch (error) {
      // Keep writing: a large log is better than a failed write.
      warn(error);
    }
  }

  private logBytes(): number {
    return statSync(`${this.log.path}-wal`, { throwIfNoEntry: false })?.size ?? 0;
  }

  /** Waits for a running checkpoint; the database can be closed afterwards. */
  stop(): void {
    const { state } = this.log;
    while (Atomics.compareExchange(state, 0, IDLE, CLOSING) === CHECKPOINTING)
      Atomics.wait(state, 0, CHECKPOINTING);
  }
}

const warn = (error: unknown) => console.warn("[store] the log is folded in later:", error);
