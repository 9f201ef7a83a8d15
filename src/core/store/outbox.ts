import type { OutboxEntry, OutboxItem, OutboxKind, OutboxPayload } from "../../common/records/outbox";
import { newId, nowIso } from "../ids";
import { nextTurn } from "../turns";
import { outboxColumns, outlineOf, UNFINISHED } from "./outboxIndex";
import { withMarks } from "./outboxMarks";
import { json, parse } from "./rows";
import { getKv, setKv } from "./settings";
import type { Store } from "./store";

const FIRST_WAIT_MS = 5000;
const LONGEST_WAIT_MS = 10 * 60_000;
const ERROR_LENGTH = 500;

/** Queues a server operation, due at once. */
export function enqueue(
  store: Store,
  accountId: string,
  kind: OutboxKind,
  payload: OutboxPayload,
): OutboxItem {
  const item = writeItem(store, accountId, kind, payload);
  store.outboxIndex.put(entryOf(item));
  return item;
}

/**
 * Queues operations that carry messages as one: all of them count from the moment `complete` has run, in one
 * transaction with what it does, or none does. Writing a large message takes long, so each has a turn of its own.
 */
export async function enqueueTogether(
  store: Store,
  accountId: string,
  payloads: Iterable<OutboxPayload>,
  complete: () => void,
): Promise<void> {
  const entries: OutboxEntry[] = [];
  const ids = () => entries.map(({ id }) => id);
  try {
    for (const payload of payloads) {
      store.transaction(() => {
        const item = writeItem(store, accountId, payload.kind, payload);
        entries.push(entryOf(item));
        setKv(store, UNFINISHED, [...getKv<string[]>(store, UNFINISHED, []), item.id]);
      });
      await nextTurn();
    }
    store.transaction(() => {
      finish(store, ids());
      for (const entry of entries) store.outboxIndex.put(entry);
      complete();
    });
  } catch (error) {
    drop(store, ids());
    throw error;
  }
}

/** What was being queued when the program ended never counted: its draft is still there. */
export function dropUnfinished(store: Store): void {
  const ids = getKv<string[]>(store, UNFINISHED, []);
  if (ids.length > 0) drop(store, ids);
}

function drop(store: Store, ids: readonly string[]): void {
  store.transaction(() => {
    for (const id of ids) removeOutbox(store, id);
    finish(store, ids);
  });
}

function finish(store: Store, ids: readonly string[]): void {
  const others = getKv<string[]>(store, UNFINISHED, []).filter((id) => !ids.includes(id));
  setKv(store, UNFINISHED, others);
}

const entryOf = (item: OutboxItem): OutboxEntry => ({
  ...item,
  payload: item.payload && outlineOf(item.payload),
});

function writeItem(store: Store, accountId: string, kind: OutboxKind, unmarked: OutboxPayload): OutboxItem {
  const payload = withMarks(store, accountId, unmarked);
  const now = nowIso();
  const item: OutboxItem = {
    id: newId(),
    accountId,
    kind,
    payload,
    attempts: 0,
    notBefore: now,
    lastError: null,
    createdAt: now,
  };
  store
    .stmt(
      `INSERT INTO outbox (id, account_id, kind, payload_json, attempts, not_before, last_error, created_at)
       VALUES (?, ?, ?, ?, 0, ?, NULL, ?)`,
    )
    .run(item.id, accountId, kind, json(payload), now, now);
  return item;
}

/** The queue in its order. Messages to send are left out; `getOutbox` reads them. */
export function listOutbox(store: Store, accountId?: string): OutboxEntry[] {
  return store.outboxIndex.list(accountId);
}

export function getOutbox(store: Store, id: string): OutboxItem | null {
  const row = store.stmt("SELECT * FROM outbox WHERE id = ?").get(id);
  return row ? { ...outboxColumns(row), payload: parse<OutboxPayload | null>(row.payload_json, null) } : null;
}

export function removeOutbox(store: Store, id: string): void {
  store.stmt("DELETE FROM outbox WHERE id = ?").run(id);
  store.outboxIndex.remove(id);
}

export function updateOutboxPayload(store: Store, id: string, payload: OutboxPayload): void {
  store.stmt("UPDATE outbox SET payload_json = ? WHERE id = ?").run(json(payload), id);
  store.outboxIndex.patch(id, { payload: outlineOf(payload) });
}

/** Puts a failed operation off: 5 seconds, doubling up to 10 minutes. */
export function failOutbox(store: Store, id: string, error: string): void {
  const attempts = (store.outboxIndex.get(id)?.attempts ?? 0) + 1;
  const wait = Math.min(FIRST_WAIT_MS * 2 ** (attempts - 1), LONGEST_WAIT_MS);
  const notBefore = new Date(Date.now() + wait).toISOString();
  const lastError = error.slice(0, ERROR_LENGTH);
  store
    .stmt("UPDATE outbox SET attempts = ?, not_before = ?, last_error = ? WHERE id = ?")
    .run(attempts, notBefore, lastError, id);
  store.outboxIndex.patch(id, { attempts, notBefore, lastError });
}

/** Forgets queued copies of a draft that is gone or lives elsewhere now. */
export function cancelDraftPushes(store: Store, accountId: string, draftId: string): number {
  const pushes = listOutbox(store, accountId).filter(
    ({ kind, payload }) =>
      kind === "saveDraft" && payload !== null && "draftId" in payload && payload.draftId === draftId,
  );
  for (const push of pushes) removeOutbox(store, push.id);
  return pushes.length;
}

export function countOutbox(store: Store, accountId?: string): number {
  return store.outboxIndex.list(accountId).length;
}
