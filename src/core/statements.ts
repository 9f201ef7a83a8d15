import type { Connection } from "./store/connection";
import type { Row } from "./store/rows";

/** Answers the first column alone. */
export interface ColumnStatement<T> {
  all(...params: unknown[]): T[];
  iterate(...params: unknown[]): IterableIterator<T>;
}

export interface Statement {
  get(...params: unknown[]): Row | undefined;
  all(...params: unknown[]): Row[];
  iterate(...params: unknown[]): IterableIterator<Row>;
  run(...params: unknown[]): { changes: number; lastInsertRowid: number | bigint };
  pluck(): ColumnStatement<unknown>;
}

/** Runs SQL on the store's connection; each text is prepared once. */
export class Statements {
  private readonly prepared = new Map<string, Statement>();

  constructor(private readonly db: Connection) {}

  one(sql: string, ...params: unknown[]): Row | undefined {
    return this.get(sql).get(...params);
  }

  all(sql: string, ...params: unknown[]): Row[] {
    return this.get(sql).all(...params);
  }

  /** Answers the number of rows changed. */
  run(sql: string, ...params: unknown[]): number {
    return this.get(sql).run(...params).changes;
  }

  get(sql: string): Statement {
    let statement = this.prepared.get(sql);
    if (!statement) {
      statement = this.db.prepare<unknown[], Row>(sql);
      this.prepared.set(sql, statement);
    }
    return statement;
  }
}
