import { draftMessageId, draftMessageIds, ID_DOMAIN } from "../../../common/draftMessageIds";
import type { Folder } from "../../../common/records/accounts";
import type { DeleteDraftPayload, SaveDraftPayload } from "../../../common/records/outbox";
import { parseHeaderFields } from "../../../core/categories/headers";
import { newId } from "../../../core/ids";
import { MAILER } from "../../../core/mime/build";
import { isUid } from "../uids";
import type { FolderUpdates } from "./folderUpdates";
import { present, withMailOnServer } from "./mailOnServer";
import { isRefusal } from "./troubles";
import type { WorkerContext } from "./workerContext";

/** Keeps one copy of each draft in the server's Drafts folder, for the user's other devices. */
export class DraftCopies {
  /** Unknown copies that lose nothing when they go. The server can take several tries to delete them. */
  private readonly dispensable = new Set<string>();

  constructor(
    private readonly context: WorkerContext,
    private readonly updates: FolderUpdates,
  ) {}

  async push(rowId: string, payload: SaveDraftPayload): Promise<void> {
    const { db, provider } = this.context;
    const { draftId } = payload;
    const folder = this.context.folder("drafts");
    const draft = db.getDraftPlace(draftId);
    if (!folder || !draft || this.isReplaced(rowId, draftId)) return;

    const marks = this.marksOf(folder, draftId);
    const previous = draft.remoteDraftId ?? payload.previousRemoteDraftId;
    const counted = { ...folder, uidValidity: payload.uidValidity ?? folder.uidValidity };
    if (previous) await this.removeCopies(counted, [previous]).catch(() => {});
    const raw = await db.readMessage(rowId);
    const uid = await provider
      .append(folder, raw, { draft: true, seen: true, flagged: marks.flagged })
      .catch((error) => {
        // The copy may have been stored although the reply got lost.
        if (!this.isWanted(rowId, draftId)) this.removeLater(draftId);
        throw error;
      });

    if (!this.isWanted(rowId, draftId)) {
      await this.removeCopies(folder, [uid]).catch(() => this.removeLater(draftId));
      return;
    }
    db.setRemoteDraftId(draftId, uid);
    await this.removeOlder(folder, draftId).catch(() => this.removeLater(draftId));
    await this.updates.sync(folder).catch(() => {});
    const copy = db.findByRemoteId(folder.id, uid);
    if (copy) db.labels.apply([copy], marks.labels);
  }

  /** What the user has marked the draft with; it would go with the copy that is replaced. */
  private marksOf(folder: Folder, draftId: string): { flagged: boolean; labels: string[] } {
    const { db, accountId } = this.context;
    const copies = draftMessageIds(draftId)
      .flatMap((id) => db.listByMessageId(accountId, id))
      .filter(({ folderId }) => folderId === folder.id);
    return {
      flagged: copies.some(({ flags }) => flags.flagged),
      labels: copies.flatMap(({ id }) => db.labels.forMessage(id)),
    };
  }

  async remove(payload: DeleteDraftPayload): Promise<void> {
    const folder = this.context.folder("drafts");
    if (!folder) return;
    if (payload.draftId) return this.removeOlder(folder, payload.draftId);
    const copy = { ...payload, ids: [payload.remoteDraftId], remoteIds: [payload.remoteDraftId] };
    await withMailOnServer(this.context, folder, copy, (counted, uids) =>
      this.removeCopies(counted, present(uids)),
    );
  }

  /** The draft has been sent. */
  async forget(draftId: string): Promise<void> {
    const { db } = this.context;
    const folder = this.context.folder("drafts");
    const remoteDraftId = db.getDraftPlace(draftId)?.remoteDraftId;
    db.deleteDraft(draftId);
    if (!folder) return;
    this.context.folderChanged(folder);
    try {
      if (remoteDraftId) await this.removeCopies(folder, [remoteDraftId]);
      // A copy that was being uploaded when the draft was sent has no record.
      await this.removeUnknown(folder, draftId, await this.copiesOf(folder, draftId));
    } catch {
      if (remoteDraftId) this.enqueueRemoval({ remoteDraftId });
      this.removeLater(draftId);
    }
  }

  /** False for a draft that was deleted or sent, or is to be encrypted, since its copy was queued. */
  private isWanted(rowId: string, draftId: string): boolean {
    const { db } = this.context;
    if (!db.getDraftPlace(draftId)) return false;
    return db.getOutbox(rowId) !== null || this.isReplaced(rowId, draftId);
  }

  private removeLater(draftId: string): void {
    this.enqueueRemoval({ remoteDraftId: "", draftId });
  }

  private enqueueRemoval(copy: Pick<DeleteDraftPayload, "remoteDraftId" | "draftId">): void {
    const { db, accountId } = this.context;
    db.enqueue(accountId, "deleteDraft", { kind: "deleteDraft", ...copy });
  }

  private isReplaced(rowId: string, draftId: string): boolean {
    const rows = this.context.db.listOutbox(this.context.accountId);
    const behind = rows.slice(rows.findIndex(({ id }) => id === rowId) + 1);
    return behind.some(({ payload }) => payload?.kind === "saveDraft" && payload.draftId === draftId);
  }

  /** All copies but the one that the draft itself names; of a draft that is gone, all. */
  private async removeOlder(folder: Folder, draftId: string): Promise<void> {
    const kept = this.context.db.getDraftPlace(draftId)?.remoteDraftId;
    if (kept && !isUid(kept)) return;
    const older = (await this.copiesOf(folder, draftId)).filter((uid) => uid !== kept);
    await this.removeUnknown(folder, draftId, older);
  }

  /** For copies that no record names. What another device wrote in one becomes a draft of its own. */
  private async removeUnknown(folder: Folder, draftId: string, uids: string[]): Promise<void> {
    const { provider } = this.context;
    for (const uid of uids) {
      const place = `${folder.id} ${folder.uidValidity} ${uid}`;
      if (this.dispensable.has(place)) continue;
      const { raw } = await provider.fetchBody(folder, uid);
      const apart = underItsOwnId(Buffer.from(raw.buffer, raw.byteOffset, raw.byteLength), draftId);
      if (apart) await provider.append(folder, apart, { draft: true, seen: true });
      this.dispensable.add(place);
    }
    await this.removeCopies(folder, uids);
  }

  /** UIDs of all copies of a draft that the server holds. */
  private async copiesOf(folder: Folder, draftId: string): Promise<string[]> {
    const { db, provider, accountId } = this.context;
    const ids = draftMessageIds(draftId);
    const search = (id: string) => provider.searchHeader(folder, "Message-ID", `<${id}>`);
    try {
      return [...new Set((await Promise.all(ids.map(search))).flat())];
    } catch (error) {
      if (!isRefusal(error)) throw error;
    }
    // Some servers don't search header fields. What the folder holds is known here, too.
    await this.updates.sync(folder);
    return ids
      .flatMap((id) => db.listByMessageId(accountId, id))
      .filter(({ folderId, remoteId }) => folderId === folder.id && isUid(remoteId))
      .map(({ remoteId }) => remoteId);
  }

  private async removeCopies(folder: Folder, uids: string[]): Promise<void> {
    if (uids.length === 0) return;
    const { db, provider } = this.context;
    await provider.delete(folder, uids);
    const ids = uids.map((uid) => db.findByRemoteId(folder.id, uid)).filter((id) => id !== null);
    if (ids.length === 0) return;
    db.deleteMessages(ids);
    this.context.folderChanged(folder);
  }
}

/** The message under a Message-ID of its own; null when this program wrote it, or it isn't a copy of the draft. */
function underItsOwnId(raw: Buffer, draftId: string): Buffer | null {
  // Only the header becomes text: that of a large message would hold up the window.
  const end = raw.indexOf("\r\n\r\n");
  const fields = raw.toString("latin1", 0, end);
  const apart = fields.replace(`<${draftMessageId(draftId)}>`, `<${newId()}@${ID_DOMAIN}>`);
  const isOurs = parseHeaderFields(fields)["x-mailer"] === MAILER;
  return isOurs || apart === fields ? null : Buffer.concat([Buffer.from(apart, "latin1"), raw.subarray(end)]);
}
