import type { MessageSummary, StoredFlags } from "../../common/records/messages";
import { readPages } from "../store/readPages";
import { bool, nullableStr, num, str } from "../store/rows";
import type { MailStore } from "./mailStore";

const REMOTE_IDS_BATCH = 1000;
const WITHOUT_UID_BATCH = 500;

/** A folder's messages by UID, leaving out those that have none yet. Folders can be large, so this reads in turns. */
export async function listRemoteIds(store: MailStore, folderId: string): Promise<Map<string, StoredFlags>> {
  const page = store.stmt(
    `SELECT remote_id, id, seen, flagged FROM messages WHERE folder_id = ? AND remote_id > ?
     ORDER BY remote_id LIMIT ${REMOTE_IDS_BATCH}`,
  );
  const entries = new Map<string, StoredFlags>();
  for await (const rows of readPages(REMOTE_IDS_BATCH, (last) => page.all(folderId, last?.remote_id ?? ""))) {
    for (const row of rows) {
      if (/\D/.test(str(row.remote_id))) continue;
      entries.set(str(row.remote_id), { id: str(row.id), seen: bool(row.seen), flagged: bool(row.flagged) });
    }
  }
  return entries;
}

/** The UIDs of mail that no list shows, since it is marked as deleted. */
export function listHiddenUids(store: MailStore, folderId: string): string[] {
  const rows = store.stmt("SELECT remote_id FROM messages WHERE folder_id = ? AND deleted = 1").all(folderId);
  return rows.map((row) => str(row.remote_id));
}

type MessageWithoutUid = Pick<MessageSummary, "id" | "messageId" | "size" | "date" | "subject">;

/** Messages whose UID in their folder is not known: some that were just moved, or all when the server has renumbered it. */
export async function listWithoutUid(store: MailStore, folderId: string): Promise<MessageWithoutUid[]> {
  const page = store.stmt(
    `SELECT rowid, id, message_id, size, date, subject FROM messages
     WHERE folder_id = ? AND remote_id GLOB '*[^0-9]*' AND rowid > ? ORDER BY rowid LIMIT ${WITHOUT_UID_BATCH}`,
  );
  const messages: MessageWithoutUid[] = [];
  for await (const rows of readPages(WITHOUT_UID_BATCH, (last) => page.all(folderId, last?.rowid ?? 0))) {
    for (const { id, message_id, size, date, subject } of rows) {
      const messageId = nullableStr(message_id);
      messages.push({ id: str(id), messageId, size: num(size), date: str(date), subject: str(subject) });
    }
  }
  return messages;
}
