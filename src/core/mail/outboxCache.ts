import type { OutboxItem, OutboxKind, OutboxPayload } from "../../common/records/outbox";
import type { Connection } from "../store/connection";
import { nullableStr, num, parse, type Row, str } from "../store/rows";

/** The queue in memory, since every folder's sync asks which of its changes are still waiting. */
export class OutboxCache {
  private items: Map<string, OutboxItem> | null = null;

  constructor(private readonly db: Connection) {}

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
    this.items ??= new Map(
      this.db
        .prepare<[], Row>("SELECT * FROM outbox ORDER BY rowid")
        .all()
        .map((row) => [str(row.id), toItem(row)]),
    );
    return this.items;
  }
}

const toItem = (row: Row): OutboxItem => ({
  id: str(row.id),
  accountId: str(row.account_id),
  kind: str(row.kind) as OutboxKind,
  payload: parse<OutboxPayload | null>(row.payload_json, null),
  attempts: num(row.attempts),
  notBefore: str(row.not_before),
  lastError: nullableStr(row.last_error),
  createdAt: str(row.created_at),
});
