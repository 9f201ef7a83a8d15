import { draftIdFromMessageId, draftMessageIds } from "../../../common/draftCopies";
import type { Folder } from "../../../common/records/accounts";
import type { DeleteDraftPayload, SaveDraftPayload } from "../../../common/records/outbox";
import { messageIdOf } from "../../../core/mime/messageId";
import { isUid } from "../uids";
import type { FolderUpdates } from "./folderUpdates";
import { present, withMailOnServer } from "./mailOnServer";
import type { WorkerContext } from "./workerContext";

/** Keeps one copy of each draft in the server's Drafts folder, for the person's other devices. */
export class DraftCopies {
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

    const previous = draft.remoteDraftId ?? payload.previousRemoteDraftId;
    const counted = { ...folder, uidValidity: payload.uidValidity ?? folder.uidValidity };
    if (previous) await this.removeCopies(counted, [previous]).catch(() => {});
    const raw = await db.readMessage(rowId);
    const uid = await provider.append(folder, raw, { draft: true, seen: true });

    // Deleted meanwhile, or to be encrypted from now on.
    if (!db.getDraftPlace(draftId) || !db.getOutbox(rowId)) {
      await this.removeCopies(folder, [uid]).catch(() => {});
      return;
    }
    db.setRemoteDraftId(draftId, uid);
    await this.removeOlder(folder, raw, uid).catch(() => {});
    await this.updates.sync(folder).catch(() => {});
  }

  async remove(payload: DeleteDraftPayload): Promise<void> {
    const folder = this.context.folder("drafts");
    if (!folder) return;
    const copy = { ...payload, ids: [payload.remoteDraftId], remoteIds: [payload.remoteDraftId] };
    await withMailOnServer(this.context, folder, copy, (counted, uids) =>
      this.removeCopies(counted, present(uids)),
    );
  }

  /** The draft has been sent. */
  async forget(draftId: string): Promise<void> {
    const { db, accountId } = this.context;
    const folder = this.context.folder("drafts");
    const remoteDraftId = db.getDraftPlace(draftId)?.remoteDraftId;
    db.deleteDraft(draftId);
    if (!folder || !remoteDraftId) return;
    await this.removeCopies(folder, [remoteDraftId]).catch(() => {
      db.enqueue(accountId, "deleteDraft", { kind: "deleteDraft", remoteDraftId });
    });
  }

  private isReplaced(rowId: string, draftId: string): boolean {
    const rows = this.context.db.listOutbox(this.context.accountId);
    const behind = rows.slice(rows.findIndex(({ id }) => id === rowId) + 1);
    return behind.some(({ payload }) => payload?.kind === "saveDraft" && payload.draftId === draftId);
  }

  /** Copies that earlier versions or broken lines left behind. */
  private async removeOlder(folder: Folder, raw: Buffer, keptUid: string): Promise<void> {
    const { provider } = this.context;
    const draftId = draftIdFromMessageId(messageIdOf(raw));
    if (!isUid(keptUid) || !draftId) return;
    const search = (id: string) => provider.searchHeader?.(folder, "Message-ID", `<${id}>`) ?? [];
    const found = (await Promise.all(draftMessageIds(draftId).map(search))).flat();
    const older = [...new Set(found)].filter((uid) => uid !== keptUid);
    if (older.length > 0) await this.removeCopies(folder, older);
  }

  private async removeCopies(folder: Folder, uids: string[]): Promise<void> {
    const { db, provider } = this.context;
    await provider.delete(folder, uids);
    const ids = uids.map((uid) => db.findByRemoteId(folder.id, uid)).filter((id) => id !== null);
    if (ids.length === 0) return;
    db.deleteMessages(ids);
    this.context.folderChanged(folder);
  }
}
