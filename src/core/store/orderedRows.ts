import { nextPosition, reorder } from "./positions";
import type { Row } from "./rows";
import type { Store } from "./store";
import { upsertRow } from "./writeRow";

interface OrderedRecord {
  id: string;
  /** Null for a record that applies to every account. */
  accountId: string | null;
}

/** How a table keeps its records. The first column is the id, which never changes; `position` is one of the others. */
export interface OrderedTable<T> {
  name: "rules" | "templates";
  toRecord: (row: Row) => T;
  toRow: (record: T) => Record<string, unknown>;
  /** Decides between records that share a position. */
  tieBreaker: string;
  /** Columns that keep the value of the first save. */
  writeOnce?: readonly string[];
}

/** Records that the user puts in order, such as rules. */
export class OrderedRows<T extends OrderedRecord> {
  constructor(
    private readonly store: Store,
    private readonly table: OrderedTable<T>,
  ) {}

  /** With an account, also lists the records that apply to every account. */
  list(accountId?: string): T[] {
    const { name, tieBreaker, toRecord } = this.table;
    const records = this.store
      .stmt(`SELECT * FROM ${name} ORDER BY position, ${tieBreaker}`)
      .all()
      .map(toRecord);
    return accountId === undefined
      ? records
      : records.filter((record) => record.accountId === null || record.accountId === accountId);
  }

  get(id: string): T | null {
    const row = this.store.stmt(`SELECT * FROM ${this.table.name} WHERE id = ?`).get(id);
    return row ? this.table.toRecord(row) : null;
  }

  save(record: T): void {
    const { name, toRow, writeOnce } = this.table;
    upsertRow(this.store, name, toRow(record), { writeOnce });
  }

  delete(id: string): void {
    this.store.stmt(`DELETE FROM ${this.table.name} WHERE id = ?`).run(id);
  }

  reorder(ids: readonly string[]): void {
    reorder(this.store, this.table.name, ids);
  }

  nextPosition(): number {
    return nextPosition(this.store, this.table.name);
  }
}
