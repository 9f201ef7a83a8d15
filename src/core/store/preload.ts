import { nextTurn } from "../turns";
import { num, type Row } from "./rows";

const ALL = -1;

/** Reads a table into memory, once: in steps ahead of time, or the rest at once when it is needed. */
export class Preload {
  private lastId = 0;
  private isComplete = false;

  /** `read` returns up to `limit` rows whose `id` is above `after`, in order. A limit of -1 means all. */
  constructor(
    private readonly read: (after: number, limit: number) => Row[],
    private readonly add: (row: Row) => void,
  ) {}

  async readInSteps(size: number): Promise<void> {
    while (!this.isComplete) {
      this.readNext(size);
      await nextTurn();
    }
  }

  readRest(): void {
    if (!this.isComplete) this.readNext(ALL);
  }

  private readNext(limit: number): void {
    const rows = this.read(this.lastId, limit);
    for (const row of rows) {
      this.lastId = num(row.id);
      this.add(row);
    }
    this.isComplete = limit === ALL || rows.length < limit;
  }
}
