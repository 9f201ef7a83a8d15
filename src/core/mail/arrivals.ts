import { json, str } from "../store/rows";
import type { MailStore } from "./mailStore";

/** Records new inbox mail that hasn't been announced yet. It is stored with its rows, so it survives a quit or crash. */
export function addUnannouncedMail(store: MailStore, ids: readonly string[]): void {
  store.stmt("INSERT OR IGNORE INTO arrivals SELECT value FROM json_each(?)").run(json(ids));
}

export function listUnannouncedMail(store: MailStore, accountId: string): string[] {
  return store
    .stmt(
      `SELECT m.id FROM arrivals a CROSS JOIN messages m ON m.id = a.message_id
       WHERE m.account_id = ? ORDER BY a.rowid`,
    )
    .all(accountId)
    .map((row) => str(row.id));
}

export function markAnnounced(store: MailStore, ids: readonly string[]): void {
  store.stmt("DELETE FROM arrivals WHERE message_id IN (SELECT value FROM json_each(?))").run(json(ids));
}
