import { num } from "./rows";
import type { Store } from "./store";

/** The tables whose rows the user puts in order. */
type OrderedTableName = "labels" | "rules" | "templates";

export function nextPosition(store: Store, table: OrderedTableName): number {
  return num(store.stmt(`SELECT COALESCE(MAX(position) + 1, 0) AS next FROM ${table}`).get()?.next);
}

export function reorder(store: Store, table: OrderedTableName, ids: readonly string[]): void {
  const place = store.stmt(`UPDATE ${table} SET position = ? WHERE id = ?`);
  store.transaction(() => {
    for (const [position, id] of ids.entries()) place.run(position, id);
  });
}
