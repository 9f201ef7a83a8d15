import { type InboxCategory, isInboxCategory, type SenderOverride } from "../../common/records/categories";
import { nowIso } from "../ids";
import { str } from "../store/rows";
import type { Store } from "../store/store";
import { upsertRow } from "../store/writeRow";
import { senderCondition, senderParams } from "./senderKey";

/** The user's rules that put all mail from a sender into one tab. `key` is an address, or "@" and a domain. */

export function listOverrides(store: Store): SenderOverride[] {
  return store
    .stmt("SELECT sender, category, created_at FROM sender_categories ORDER BY sender")
    .all()
    .flatMap((row) =>
      isInboxCategory(row.category)
        ? [{ sender: str(row.sender), category: row.category, createdAt: str(row.created_at) }]
        : [],
    );
}

export function saveOverride(store: Store, key: string, category: InboxCategory): void {
  const row = { sender: key, category, created_at: nowIso() };
  upsertRow(store, "sender_categories", row, { key: ["sender"], writeOnce: ["created_at"] });
}

export function deleteOverride(store: Store, key: string): void {
  store.stmt("DELETE FROM sender_categories WHERE sender = ?").run(key);
}

export function listMessageIdsFrom(store: Store, key: string): string[] {
  const rows = store.stmt(`SELECT id FROM messages WHERE ${senderCondition(key)}`).all(...senderParams(key));
  return rows.map((row) => str(row.id));
}

/** The mail that is in its tab because of the sender's override. */
export function listMessageIdsMovedByOverride(store: Store, key: string): string[] {
  const rows = store
    .stmt(`SELECT id FROM messages WHERE category_src = 'sender' AND ${senderCondition(key)}`)
    .all(...senderParams(key));
  return rows.map((row) => str(row.id));
}
