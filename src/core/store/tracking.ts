import type {
  ReadConfidence,
  ReadStatus,
  TokenTime,
  TrackedMessage,
  TrackedRecipient,
  TrackingEvent,
} from "../../common/records/tracking";
import { DAY_MS } from "../../common/time";
import { rankEvents } from "../tracking/readStatus";
import { bool, flag, json, nullableStr, num, type Row, str } from "./rows";
import type { Store } from "./store";

export function createTracked(store: Store, tracked: TrackedMessage): void {
  store.transaction(() => {
    store
      .stmt(
        `INSERT INTO tracked_messages (id, account_id, message_id, subject, sent_at, pixel, links, mdn)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
      )
      .run(
        tracked.id,
        tracked.accountId,
        tracked.messageId,
        tracked.subject,
        tracked.sentAt,
        flag(tracked.pixel),
        flag(tracked.links),
        flag(tracked.mdn),
      );
    const insert = store.stmt("INSERT INTO tracked_recipients (token, tracked_id, email) VALUES (?, ?, ?)");
    for (const recipient of tracked.recipients) insert.run(recipient.token, tracked.id, recipient.email);
  });
}

export function getTracked(store: Store, id: string): TrackedMessage | null {
  return hydrateTracked(store, store.stmt("SELECT * FROM tracked_messages WHERE id = ?").get(id));
}

export function getTrackedByMessageId(store: Store, messageId: string): TrackedMessage | null {
  const row = store
    .stmt("SELECT * FROM tracked_messages WHERE message_id = ? ORDER BY rowid LIMIT 1")
    .get(messageId);
  return hydrateTracked(store, row);
}

export function getTrackedByToken(store: Store, token: string): TrackedMessage | null {
  const row = store
    .stmt(
      `SELECT t.* FROM tracked_recipients r JOIN tracked_messages t ON t.id = r.tracked_id
       WHERE r.token = ?`,
    )
    .get(token);
  return hydrateTracked(store, row);
}

export function listTracked(store: Store, accountId?: string, limit = 200): TrackedMessage[] {
  const rows =
    accountId === undefined
      ? store.stmt("SELECT * FROM tracked_messages ORDER BY sent_at DESC LIMIT ?").all(limit)
      : store
          .stmt("SELECT * FROM tracked_messages WHERE account_id = ? ORDER BY sent_at DESC LIMIT ?")
          .all(accountId, limit);
  return rows.map((row) => hydrateTracked(store, row)).filter((tracked) => tracked !== null);
}

export function deleteTrackedByMessageId(store: Store, messageId: string): void {
  store.stmt("DELETE FROM tracked_messages WHERE message_id = ?").run(messageId);
}

/** For addresses that the message never reached. */
export function deleteTrackedRecipients(store: Store, messageId: string, emails: readonly string[]): void {
  store
    .stmt(
      `DELETE FROM tracked_recipients
       WHERE tracked_id IN (SELECT id FROM tracked_messages WHERE message_id = ?)
         AND lower(email) IN (SELECT lower(value) FROM json_each(?))`,
    )
    .run(messageId, json(emails));
}

/** Tokens whose news are worth asking for, newest mail first. */
export function listAllTokens(store: Store, options: { maxAgeDays?: number; limit?: number } = {}): string[] {
  const { maxAgeDays = 90, limit = 5000 } = options;
  const since = new Date(Date.now() - maxAgeDays * DAY_MS).toISOString();
  return store
    .stmt(
      `SELECT r.token FROM tracked_messages t JOIN tracked_recipients r ON r.tracked_id = t.id
       WHERE t.sent_at >= ? ORDER BY t.sent_at DESC LIMIT ?`,
    )
    .all(since, limit)
    .map((row) => str(row.token));
}

/** One page of tokens in (time, token) order; the last row of a page is where the next one starts. */
export function listTokenBatch(
  store: Store,
  since: string,
  after: TokenTime | null | undefined,
  limit: number,
): TokenTime[] {
  return store
    .stmt(
      `SELECT r.token, t.sent_at FROM tracked_messages t JOIN tracked_recipients r ON r.tracked_id = t.id
       WHERE t.sent_at >= ? AND (t.sent_at, r.token) > (?, ?)
       ORDER BY t.sent_at, r.token LIMIT ?`,
    )
    .all(since, after?.sentAt ?? "", after?.token ?? "", limit)
    .map((row) => ({ sentAt: str(row.sent_at), token: str(row.token) }));
}

export function hasEvent(store: Store, id: string): boolean {
  return store.stmt("SELECT 1 FROM tracking_events WHERE id = ?").get(id) !== undefined;
}

/** Stores an event once and ranks its recipient anew; null when nobody has the token. */
export function addTrackingEvent(
  store: Store,
  event: TrackingEvent,
): { changed: boolean; recipient: TrackedRecipient } | null {
  const token = event.recipientToken;
  const before = store.stmt("SELECT status FROM tracked_recipients WHERE token = ?").get(token);
  if (!before) return null;
  store.transaction(() => {
    store
      .stmt(
        `INSERT INTO tracking_events (id, token, kind, at, approx_location, device_class, is_scanner,
           seconds_since_delivery, user_agent, link_url)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT (id) DO NOTHING`,
      )
      .run(
        event.id,
        token,
        event.kind,
        event.at,
        event.approxLocation,
        event.deviceClass,
        flag(event.isScanner),
        event.secondsSinceDelivery,
        event.userAgent,
        event.linkUrl,
      );
    const ranking = rankEvents(listEvents(store, token));
    store
      .stmt("UPDATE tracked_recipients SET status = ?, confidence = ?, best_event_at = ? WHERE token = ?")
      .run(ranking.status, ranking.confidence, ranking.bestEventAt, token);
  });
  const recipient = getRecipient(store, token);
  return recipient && { changed: recipient.status !== before.status, recipient };
}

function getRecipient(store: Store, token: string): TrackedRecipient | null {
  const row = store.stmt("SELECT * FROM tracked_recipients WHERE token = ?").get(token);
  return row
    ? {
        token,
        email: str(row.email),
        status: str(row.status) as ReadStatus,
        confidence: str(row.confidence) as ReadConfidence,
        bestEventAt: nullableStr(row.best_event_at),
        events: listEvents(store, token),
      }
    : null;
}

function listEvents(store: Store, token: string): TrackingEvent[] {
  return store.stmt("SELECT * FROM tracking_events WHERE token = ? ORDER BY at").all(token).map(rowToEvent);
}

function rowToEvent(row: Row): TrackingEvent {
  return {
    id: str(row.id),
    recipientToken: str(row.token),
    kind: str(row.kind) as TrackingEvent["kind"],
    at: str(row.at),
    approxLocation: nullableStr(row.approx_location),
    deviceClass: str(row.device_class),
    isScanner: bool(row.is_scanner),
    secondsSinceDelivery: row.seconds_since_delivery === null ? null : num(row.seconds_since_delivery),
    userAgent: nullableStr(row.user_agent),
    linkUrl: nullableStr(row.link_url),
  };
}

function hydrateTracked(store: Store, row: Row | undefined): TrackedMessage | null {
  if (!row) return null;
  const recipients = store
    .stmt("SELECT token FROM tracked_recipients WHERE tracked_id = ? ORDER BY rowid")
    .all(row.id)
    .map((recipient) => getRecipient(store, str(recipient.token)))
    .filter((recipient) => recipient !== null);
  return {
    id: str(row.id),
    accountId: str(row.account_id),
    messageId: str(row.message_id),
    subject: str(row.subject),
    sentAt: str(row.sent_at),
    recipients,
    pixel: bool(row.pixel),
    links: bool(row.links),
    mdn: bool(row.mdn),
  };
}
