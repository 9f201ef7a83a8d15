import { nextTurn, processInTurns } from "../turns";
import { Checkpoints } from "./checkpoints";
import { type Connection, openConnection, type StoreOptions } from "./connection";
import { keyPragmas } from "./encryption";
import { type Prepare, statementCache } from "./statements";

/** The open database. It knows nothing about features: each builds its queries on it, in its own folder. */
export class Store {
  readonly db: Connection;
  readonly stmt: Prepare;
  private readonly checkpoints: Checkpoints | null;

  constructor(path: string, options: StoreOptions = {}) {
    this.db = openConnection(path, options);
    this.stmt = statementCache(this.db);
    // `checkpointThread` is the path of the thread's script.
    const { key, checkpointThread } = options;
    const pragmas = key ? keyPragmas(key.toLowerCase()) : [];
    this.checkpoints = checkpointThread ? new Checkpoints(checkpointThread, path, pragmas) : null;
  }

  /** Runs `work` in a transaction. Inside another transaction, a failure undoes only this part. */
  transaction<T>(work: () => T): T {
    try {
      const result = this.db.transaction(work)();
      if (!this.db.inTransaction) this.checkpoints?.afterWrite();
      return result;
    } catch (error) {
      this.onRollback();
      throw error;
    }
  }

  /** Writes a long list in batches, each all or nothing and in a turn of its own. */
  async writeInTurns<T>(items: readonly T[], batchMin: number, write: (batch: T[]) => void): Promise<void> {
    const writeBatch = (batch: T[]) => this.transaction(() => write(batch));
    await processInTurns(items, batchMin, writeBatch, () => this.waitForWriteTurn());
  }

  /**
   * The next turn for a long write that isn't a list. It waits while the write-ahead log is full, since the
   * log would otherwise grow for as long as the writing continues.
   */
  async waitForWriteTurn(): Promise<void> {
    await this.checkpoints?.waitForRoom();
    await nextTurn();
  }

  /** Called after a rollback, when data cached in memory may be out of date. */
  protected onRollback(): void {}

  close(): void {
    this.checkpoints?.stop();
    this.db.close();
  }
}
