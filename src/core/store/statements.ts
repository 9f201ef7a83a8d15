import type { Connection } from "./connection";
import type { Row } from "./rows";

/** Returns only the first column. */
export interface ColumnStatement<T> {
  get(...params: unknown[]): T | undefined;
  all(...params: unknown[]): T[];
  iterate(...params: unknown[]): IterableIterator<T>;
}

export interface Statement {
  get(...params: unknown[]): Row | undefined;
  all(...params: unknown[]): Row[];
  run(...params: unknown[]): { changes: number; lastInsertRowid: number | bigint };
  pluck(): ColumnStatement<unknown>;
}

export type Prepare = (sql: string) => Statement;

/** All of the program's SQL reaches the connection through this; each statement is prepared once. */
export function statementCache(db: Connection): Prepare {
  const prepared = new Map<string, Statement>();
  return (sql) => {
    let statement = prepared.get(sql);
    if (!statement) {
      statement = db.prepare<unknown[], Row>(sql);
      prepared.set(sql, statement);
    }
    return statement;
  };
}
