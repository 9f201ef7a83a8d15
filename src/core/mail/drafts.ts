import type { Draft } from "../../common/records/drafts";
import { json, nullableStr, parse, type Row, str } from "../store/rows";
import { upsertRow } from "../store/writeRow";
import { deleteUnusedPictures } from "./draftPictures";
import type { MailStore } from "./mailStore";

const COLUMNS = "data_json, remote_draft_id";

/** The draft as stored: its text only refers to its pictures. */
function rowToDraft(row: Row | undefined): Draft | null {
  const draft = parse<Draft | null>(row?.data_json, null);
  return draft && { ...draft, remoteDraftId: nullableStr(row?.remote_draft_id) };
}

const toReadableDrafts = (rows: Row[]): Draft[] => rows.map(rowToDraft).filter((draft) => draft !== null);

export function saveDraft(store: MailStore, draft: Draft): void {
  upsertRow(store, "drafts", {
    id: draft.id,
    account_id: draft.accountId,
    data_json: json(draft),
    send_at: draft.sendAt ?? null,
    remote_draft_id: draft.remoteDraftId ?? null,
    updated_at: draft.updatedAt,
  });
}

/** Records the UID of the server's copy of a draft. */
export function setRemoteDraftId(store: MailStore, id: string, remoteDraftId: string | null): void {
  store.stmt("UPDATE drafts SET remote_draft_id = ? WHERE id = ?").run(remoteDraftId, id);
}

/** For when the account's Drafts folder has been renumbered or replaced: the UIDs now belong to other mail. */
export function forgetRemoteDraftIds(store: MailStore, accountId: string): void {
  store.stmt("UPDATE drafts SET remote_draft_id = NULL WHERE account_id = ?").run(accountId);
}

/** The draft as it was saved, without the pictures that its text refers to. */
export function getDraftWithoutPictures(store: MailStore, id: string): Draft | null {
  return rowToDraft(store.stmt(`SELECT ${COLUMNS} FROM drafts WHERE id = ?`).get(id));
}

/** Without the pictures that their texts refer to. */
export function listDrafts(store: MailStore, accountId?: string): Draft[] {
  return toReadableDrafts(
    accountId === undefined
      ? store.stmt(`SELECT ${COLUMNS} FROM drafts ORDER BY updated_at DESC`).all()
      : store
          .stmt(`SELECT ${COLUMNS} FROM drafts WHERE account_id = ? ORDER BY updated_at DESC`)
          .all(accountId),
  );
}

/** Like `deleteDraft`, but keeps the pictures until the next start, because the draft may be restored. */
export function deleteDraftKeepingPictures(store: MailStore, id: string): void {
  store.stmt("DELETE FROM drafts WHERE id = ?").run(id);
}

export function deleteDraft(store: MailStore, id: string): void {
  store.stmt("DELETE FROM drafts WHERE id = ?").run(id);
  void deleteUnusedPictures(store, id);
}

/** Without the pictures that their texts refer to. */
export function dueScheduledDrafts(store: MailStore, now: string): Draft[] {
  return toReadableDrafts(store.stmt(`SELECT ${COLUMNS} FROM drafts WHERE send_at <= ?`).all(now));
}

/** Where a draft belongs, without its text and pictures. */
export type DraftMetadata = Pick<Draft, "id" | "accountId" | "remoteDraftId" | "sendAt" | "updatedAt">;

const METADATA = "SELECT id, account_id, remote_draft_id, send_at, updated_at FROM drafts";

const rowToMetadata = (row: Row): DraftMetadata => ({
  id: str(row.id),
  accountId: str(row.account_id),
  remoteDraftId: nullableStr(row.remote_draft_id),
  sendAt: nullableStr(row.send_at),
  updatedAt: str(row.updated_at),
});

export function getDraftMetadata(store: MailStore, id: string): DraftMetadata | null {
  const row = store.stmt(`${METADATA} WHERE id = ?`).get(id);
  return row ? rowToMetadata(row) : null;
}

export function listDraftMetadata(store: MailStore): DraftMetadata[] {
  return store.stmt(METADATA).all().map(rowToMetadata);
}
