import type { MessageRef } from "../../common/records/messages";
import type { Snooze } from "../../common/records/snoozes";
import { nowIso } from "../ids";
import { json, nullableStr, type Row, str } from "../store/rows";
import { upsertRow } from "../store/writeRow";
import type { MailStore } from "./mailStore";

/** A snooze is active until it fires; a fired one stays, since the message then sorts by its wake time. */
function rowToSnooze(row: Row): Snooze {
  return {
    messageId: str(row.message_id),
    accountId: str(row.account_id),
    folderId: str(row.folder_id),
    until: str(row.until),
    createdAt: str(row.created_at),
    wokeAt: nullableStr(row.woke_at),
  };
}

export function snoozeMessages(store: MailStore, messages: MessageRef[], until: string): void {
  if (messages.length === 0) return;
  const snooze = { until, created_at: nowIso(), woke_at: null };
  store.transaction(() => {
    for (const { id, accountId, folderId } of messages) {
      const row = { message_id: id, account_id: accountId, folder_id: folderId, ...snooze };
      upsertRow(store, "snoozes", row, { key: ["message_id"] });
    }
  });
}

/** The messages sort by their own dates again. */
export function unsnooze(store: MailStore, messageIds: string[]): void {
  if (messageIds.length === 0) return;
  const ids = json(messageIds);
  const asleepOrWoken =
    "(SELECT message_id FROM snoozes WHERE message_id IN (SELECT value FROM json_each(?)))";
  store.transaction(() => {
    store.stmt(`UPDATE messages SET sort_date = date WHERE id IN ${asleepOrWoken}`).run(ids);
    store.stmt("DELETE FROM snoozes WHERE message_id IN (SELECT value FROM json_each(?))").run(ids);
  });
}

/** Brings messages back, unread and as if they had arrived at that time. */
export function wakeSnoozes(store: MailStore, messageIds: string[], at: string): void {
  if (messageIds.length === 0) return;
  const ids = json(messageIds);
  store.transaction(() => {
    store
      .stmt("UPDATE snoozes SET woke_at = ? WHERE message_id IN (SELECT value FROM json_each(?))")
      .run(at, ids);
    store
      .stmt("UPDATE messages SET seen = 0, sort_date = ? WHERE id IN (SELECT value FROM json_each(?))")
      .run(at, ids);
  });
}

export function getSnooze(store: MailStore, messageId: string): Snooze | null {
  const row = store.stmt("SELECT * FROM snoozes WHERE message_id = ?").get(messageId);
  return row ? rowToSnooze(row) : null;
}

export function dueSnoozes(store: MailStore, now: string): Snooze[] {
  return store
    .stmt("SELECT * FROM snoozes WHERE woke_at IS NULL AND until <= ? ORDER BY until")
    .all(now)
    .map(rowToSnooze);
}
