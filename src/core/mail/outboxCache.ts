import type { OutboxItem } from "../../common/records/outbox";
import type { Store } from "../store/store";
import { Table } from "../store/table";

export const OUTBOX = new Table<OutboxItem>("outbox", {
  id: "plain",
  accountId: "plain",
  kind: "plain",
  payload: () => null,
  attempts: "plain",
  notBefore: "plain",
  lastError: "plain",
  createdAt: "plain",
});

/** The queue in memory, since every folder's sync asks which of its changes are still waiting. */
export class OutboxCache {
  private items: Map<string, OutboxItem> | null = null;

  constructor(private readonly store: Store) {}

  /** In queue order. */
  list(accountId?: string): OutboxItem[] {
    const items = [...this.load().values()];
    return accountId === undefined ? items : items.filter((item) => item.accountId === accountId);
  }

  get(id: string): OutboxItem | undefined {
    return this.load().get(id);
  }

  put(item: OutboxItem): void {
    this.load().set(item.id, item);
  }

  patch(id: string, change: Partial<OutboxItem>): void {
    const item = this.get(id);
    if (item) this.put({ ...item, ...change });
  }

  remove(id: string): void {
    this.load().delete(id);
  }

  /** Rereads the table on the next use: after a rollback, and when rows were deleted with their account. */
  invalidate(): void {
    this.items = null;
  }

  private load(): Map<string, OutboxItem> {
    this.items ??= new Map(OUTBOX.list(this.store, "TRUE ORDER BY rowid").map((item) => [item.id, item]));
    return this.items;
  }
}
