import { type DraftPictures, listBlobUrls } from "../../common/draftPictures";
import { num, str } from "../store/rows";
import { nextTurn } from "../turns";
import type { MailStore } from "./mailStore";

/**
 * A draft's text refers to its embedded pictures by URL instead of containing them: the text is saved every few
 * seconds, the pictures only once. The `name` of a picture is that URL. Photos are large, so they are written and
 * read in pieces, one per turn.
 */
const CHUNK_CHARS = 256 * 1024;

/** Stores pictures; the text that refers to them is saved afterwards. */
export async function saveDraftPictures(
  store: MailStore,
  draftId: string,
  pictures: DraftPictures,
): Promise<void> {
  const insert = store.stmt(
    "INSERT OR REPLACE INTO draft_picture_pieces (draft_id, name, position, text) VALUES (?, ?, ?, ?)",
  );
  for (const [name, dataUrl] of pictures) {
    for (let at = 0; at < dataUrl.length; at += CHUNK_CHARS) {
      insert.run(draftId, name, at, dataUrl.slice(at, at + CHUNK_CHARS));
      await store.waitForWriteTurn();
    }
  }
}

export async function readDraftPictures(store: MailStore, draftId: string): Promise<DraftPictures> {
  const pictures = new Map<string, string>();
  for (const { id, name } of chunksOf(store, draftId)) {
    pictures.set(name, (pictures.get(name) ?? "") + textOf(store, id));
    await nextTurn();
  }
  return pictures;
}

function chunksOf(store: MailStore, draftId: string): { id: number; name: string }[] {
  return store
    .stmt("SELECT rowid, name FROM draft_picture_pieces WHERE draft_id = ? ORDER BY name, position")
    .all(draftId)
    .map(({ rowid, name }) => ({ id: num(rowid), name: str(name) }));
}

const textOf = (store: MailStore, id: number): string =>
  str(store.stmt("SELECT text FROM draft_picture_pieces WHERE rowid = ?").get(id)?.text);

/** Drops the pictures that the stored text doesn't refer to, or all of them once the draft is gone. */
export async function deleteUnusedPictures(store: MailStore, draftId: string): Promise<void> {
  await nextTurn();
  if (!store.db.open) return;
  const draft = store.stmt("SELECT data_json ->> '$.html' AS html FROM drafts WHERE id = ?").get(draftId);
  const named = new Set(listBlobUrls(str(draft?.html)));
  for (const { id, name } of chunksOf(store, draftId)) {
    if (named.has(name)) continue;
    store.stmt("DELETE FROM draft_picture_pieces WHERE rowid = ?").run(id);
    await store.waitForWriteTurn();
    // If the program quits before this, the next start does it.
    if (!store.db.open) return;
  }
}

/** Call at start-up, when no draft is open. */
export function deleteAllUnusedPictures(store: MailStore): void {
  for (const row of store.stmt("SELECT DISTINCT draft_id FROM draft_picture_pieces").all()) {
    void deleteUnusedPictures(store, str(row.draft_id));
  }
}
