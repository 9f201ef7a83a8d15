import type { OutboxEntry, OutboxKind, OutboxOutline, OutboxPayload } from "../../common/records/outbox";
import type { Connection } from "./connection";
import { nullableStr, num, parse, type Row, str } from "./rows";

/** Names the rows of sends that are still being written; they do not count yet. */
export const UNFINISHED = "outbox.unfinished";

/**
 * The queue without its messages, held in memory. A queued send carries a whole mail, and merely
 * walking past ten large ones in the table takes half a second.
 */
export class OutboxIndex {
  private entries: Map<string, OutboxEntry> | null = null;

  constructor(private readonly db: Connection) {}

  /** In queue order. */
  list(accountId?: string): OutboxEntry[] {
    const entries = [...this.load().values()];
    return accountId === undefined ? entries : entries.filter((entry) => entry.accountId === accountId);
  }

  get(id: string): OutboxEntry | undefined {
    return this.load().get(id);
  }

  put(entry: OutboxEntry): void {
    this.load().set(entry.id, entry);
  }

  patch(id: string, change: Partial<OutboxEntry>): void {
    const entry = this.get(id);
    if (entry) this.put({ ...entry, ...change });
  }

  remove(id: string): void {
    this.load().delete(id);
  }

  /** Reads the table anew on the next use: after a rollback, and when rows went with their account. */
  forget(): void {
    this.entries = null;
  }

  private load(): Map<string, OutboxEntry> {
    this.entries ??= new Map(
      this.db
        .prepare<[string], Row>(
          `SELECT * FROM outbox WHERE id NOT IN (
             SELECT ids.value FROM settings, json_each(settings.value_json) ids WHERE settings.key = ?)
           ORDER BY created_at, rowid`,
        )
        .all(UNFINISHED)
        .map((row) => [str(row.id), rowToEntry(row)]),
    );
    return this.entries;
  }
}

export function outlineOf(payload: OutboxPayload): OutboxOutline {
  if (!("rawBase64" in payload)) return payload;
  const { rawBase64: _, ...outline } = payload;
  return outline;
}

export const outboxColumns = (row: Row): Omit<OutboxEntry, "payload"> => ({
  id: str(row.id),
  accountId: str(row.account_id),
  kind: str(row.kind) as OutboxKind,
  attempts: num(row.attempts),
  notBefore: str(row.not_before),
  lastError: nullableStr(row.last_error),
  createdAt: str(row.created_at),
});

function rowToEntry(row: Row): OutboxEntry {
  const payload = parse<OutboxPayload | null>(row.payload_json, null);
  return { ...outboxColumns(row), payload: payload && outlineOf(payload) };
}
