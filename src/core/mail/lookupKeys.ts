import type { OutboxPayload } from "../../common/records/outbox";
import { json, nullableStr, str } from "../store/rows";
import { findFolderByRole, getFolder } from "./folders";
import type { MailStore } from "./mailStore";

/** Adds what is needed to find the operation's mail again after the server has renumbered its folder. */
export function withLookupKeys(store: MailStore, accountId: string, payload: OutboxPayload): OutboxPayload {
  switch (payload.kind) {
    case "setFlags":
    case "delete":
      // The caller may have listed the UIDs before the server renumbered the folder.
      return { ...readLookupKeys(store, payload.folderId, payload.ids), ...payload };
    case "move":
      return { ...payload, ...readLookupKeys(store, payload.fromFolderId, payload.ids) };
    case "deleteDraft": {
      const drafts = findFolderByRole(store, accountId, "drafts");
      if (!drafts) return payload;
      const copy = store
        .stmt("SELECT message_id FROM messages WHERE folder_id = ? AND remote_id = ?")
        .get(drafts.id, payload.remoteDraftId);
      return { ...payload, uidValidity: drafts.uidValidity, messageIds: [nullableStr(copy?.message_id)] };
    }
    default:
      return payload;
  }
}

function readLookupKeys(store: MailStore, folderId: string, ids: string[]) {
  const found = store
    .stmt("SELECT id, message_id FROM messages WHERE id IN (SELECT value FROM json_each(?))")
    .all(json(ids));
  const messageIds = new Map(found.map((row) => [str(row.id), nullableStr(row.message_id)]));
  return {
    uidValidity: getFolder(store, folderId)?.uidValidity ?? null,
    messageIds: ids.map((id) => messageIds.get(id) ?? null),
  };
}
