import { type InboxCategory, isInboxCategory, type SenderOverride } from "../../common/records/categories";
import { nowIso } from "../ids";
import { str } from "../store/rows";
import type { Store } from "../store/store";
import { Table } from "../store/table";
import { senderCondition, senderParams } from "./senderKey";

/** The user's rules that put all mail from a sender into one tab. `key` is an address, or "@" and a domain. */
const OVERRIDES = new Table<SenderOverride>(
  "sender_categories",
  { sender: "plain", category: "plain", createdAt: "plain" },
  { key: ["sender"], writeOnce: ["created_at"] },
);

export const listOverrides = (store: Store): SenderOverride[] =>
  OVERRIDES.list(store, "TRUE ORDER BY sender").filter(({ category }) => isInboxCategory(category));

export const saveOverride = (store: Store, key: string, category: InboxCategory): void =>
  OVERRIDES.save(store, { sender: key, category, createdAt: nowIso() });

export function deleteOverride(store: Store, key: string): void {
  store.stmt("DELETE FROM sender_categories WHERE sender = ?").run(key);
}

/** The mail of a sender; with `isMoved`, only what is in its tab because of the override. */
export function listMessageIdsFrom(store: Store, key: string, { isMoved = false } = {}): string[] {
  const moved = isMoved ? "category_src = 'sender' AND" : "";
  const rows = store
    .stmt(`SELECT id FROM messages WHERE ${moved} ${senderCondition(key)}`)
    .all(...senderParams(key));
  return rows.map((row) => str(row.id));
}
