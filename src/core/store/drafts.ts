import { type DraftPictures, withPictures } from "../../common/heldPictures";
import type { Draft } from "../../common/records/drafts";
import { json, nullableStr, parse, type Row, str } from "./rows";
import type { Store } from "./store";

const COLUMNS = "data_json, remote_draft_id";

function rowToDraft(store: Store, row: Row): Draft | null {
  const draft = parse<Draft | null>(row.data_json, null);
  if (!draft) return null;
  const remoteDraftId = nullableStr(row.remote_draft_id);
  return withPictures({ ...draft, remoteDraftId }, picturesOf(store, draft.id));
}

function picturesOf(store: Store, draftId: string): DraftPictures {
  const rows = store.stmt("SELECT name, data_url FROM draft_pictures WHERE draft_id = ?").all(draftId);
  return new Map(rows.map((row) => [str(row.name), str(row.data_url)]));
}

const readable = (store: Store, rows: Row[]): Draft[] =>
  rows.map((row) => rowToDraft(store, row)).filter((draft) => draft !== null);

/** Drafts are saved every few seconds: pictures that the text only names are written once, not with each save. */
export function saveDraft(store: Store, draft: Draft, pictures: DraftPictures = new Map()): void {
  store.transaction(() => {
    store
      .stmt(
        `INSERT INTO drafts (id, account_id, data_json, send_at, remote_draft_id, updated_at)
         VALUES (?, ?, ?, ?, ?, ?)
         ON CONFLICT (id) DO UPDATE SET
           account_id = excluded.account_id, data_json = excluded.data_json, send_at = excluded.send_at,
           remote_draft_id = excluded.remote_draft_id, updated_at = excluded.updated_at`,
      )
      .run(
        draft.id,
        draft.accountId,
        json(draft),
        draft.sendAt ?? null,
        draft.remoteDraftId ?? null,
        draft.updatedAt,
      );
    keepPictures(store, draft.id, pictures);
  });
}

function keepPictures(store: Store, draftId: string, pictures: DraftPictures): void {
  const rows = store.stmt("SELECT name FROM draft_pictures WHERE draft_id = ?").all(draftId);
  const held = new Set(rows.map(({ name }) => str(name)));
  for (const [name, dataUrl] of pictures) {
    if (held.delete(name)) continue;
    store
      .stmt("INSERT INTO draft_pictures (draft_id, name, data_url) VALUES (?, ?, ?)")
      .run(draftId, name, dataUrl);
  }
  for (const name of held) {
    store.stmt("DELETE FROM draft_pictures WHERE draft_id = ? AND name = ?").run(draftId, name);
  }
}

/** Notes where the server's copy of a draft lies. */
export function setRemoteDraftId(store: Store, id: string, remoteDraftId: string | null): void {
  store.stmt("UPDATE drafts SET remote_draft_id = ? WHERE id = ?").run(remoteDraftId, id);
}

export function getDraft(store: Store, id: string): Draft | null {
  const row = store.stmt(`SELECT ${COLUMNS} FROM drafts WHERE id = ?`).get(id);
  return row ? rowToDraft(store, row) : null;
}

export function listDrafts(store: Store, accountId?: string): Draft[] {
  const rows =
    accountId === undefined
      ? store.stmt(`SELECT ${COLUMNS} FROM drafts ORDER BY updated_at DESC`).all()
      : store
          .stmt(`SELECT ${COLUMNS} FROM drafts WHERE account_id = ? ORDER BY updated_at DESC`)
          .all(accountId);
  return readable(store, rows);
}

export function deleteDraft(store: Store, id: string): void {
  store.stmt("DELETE FROM drafts WHERE id = ?").run(id);
}

export function dueScheduledDrafts(store: Store, now: string): Draft[] {
  return readable(store, store.stmt(`SELECT ${COLUMNS} FROM drafts WHERE send_at <= ?`).all(now));
}

/** Where a draft belongs, without its text and pictures. */
export interface DraftPlace {
  id: string;
  accountId: string;
  remoteDraftId: string | null;
  updatedAt: string;
}

const PLACE = "SELECT id, account_id, remote_draft_id, updated_at FROM drafts";

const rowToPlace = (row: Row): DraftPlace => ({
  id: str(row.id),
  accountId: str(row.account_id),
  remoteDraftId: nullableStr(row.remote_draft_id),
  updatedAt: str(row.updated_at),
});

export function getDraftPlace(store: Store, id: string): DraftPlace | null {
  const row = store.stmt(`${PLACE} WHERE id = ?`).get(id);
  return row ? rowToPlace(row) : null;
}

export function listDraftPlaces(store: Store): DraftPlace[] {
  return store.stmt(PLACE).all().map(rowToPlace);
}
