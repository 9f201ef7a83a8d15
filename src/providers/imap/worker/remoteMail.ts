import type { HeaderMap } from "../../../common/records/categories";
import type { UidFilter, UidListing } from "../../../common/records/sync";
import { MailboxRenumberedError } from "../../mailProvider";
import { isNewSinceSync } from "../cursor";
import { PendingChanges } from "./pendingChanges";
import { assignUidsFrom } from "./rowUids";
import { storeFetched } from "./storeFetched";
import type { WorkerContext } from "./workerContext";

/** Fetches mail that is only on the server. */
export class RemoteMail {
  constructor(private readonly context: WorkerContext) {}

  /** Older mail, page by page, as the user scrolls past the stored mail. */
  async loadOlder(folderId: string, limit: number): Promise<{ pulled: number; exhausted: boolean }> {
    const { db, provider } = this.context;
    const folder = db.getFolder(folderId);
    if (!folder) return { pulled: 0, exhausted: true };
    const stored = await db.listRemoteIds(folderId);
    const known = new Set([...stored.keys(), ...new PendingChanges(db, folder).movedOutUids]);
    const beforeDate = this.completeSince(folderId);
    await provider.connect();
    const older = await provider.backfill(folder, { beforeDate, limit, known });
    await assignUidsFrom(this.context, folder, older.envelopes);
    const envelopes = older.envelopes.filter(
      ({ remoteId }) => !known.has(remoteId) && !db.findIdByRemoteId(folderId, remoteId),
    );
    if (envelopes.length > 0) {
      await storeFetched(this.context, folder, envelopes);
      const oldest = [beforeDate, ...envelopes.map(({ date }) => date)].sort()[0]!;
      db.setCompleteSince(folderId, oldest);
      this.context.recountAndNotify(folder);
    }
    return { pulled: envelopes.length, exhausted: older.exhausted };
  }

  /**
   * Searches all folders on the server, the inbox first, and stores what is missing here. Yields the local ids part by
   * part, even when there are none, so that the caller can stop.
   */
  async *search(words: readonly string[]): AsyncGenerator<string[]> {
    const { db, accountId, provider } = this.context;
    // Until a folder has been synced, any mail stored in it would make the mail above count as new.
    const folders = db
      .listFolders(accountId)
      .filter(({ syncCursor }) => syncCursor !== null)
      .sort((one, other) => Number(other.role === "inbox") - Number(one.role === "inbox"));
    for await (const { folder, uids } of provider.searchServer(folders, words)) {
      if (this.context.isStopped) return;
      const pending = new PendingChanges(db, folder);
      const missing = uids.filter(
        (uid) => !isNewSinceSync(folder, uid) && pending.rowIdWithUid(String(uid)) === null,
      );
      if (missing.length > 0) {
        // These may be much older than the rest, and `loadOlder` must still continue from there.
        db.setCompleteSince(folder.id, this.completeSince(folder.id));
        await this.download(folder.id, missing, folder.uidValidity);
        this.context.recountAndNotify(folder);
      }
      yield this.storedIds(folder.id, uids);
    }
  }

  private completeSince(folderId: string): string {
    return this.context.db.completeSince(folderId) ?? new Date().toISOString();
  }

  private storedIds(folderId: string, uids: readonly number[]): string[] {
    const { db } = this.context;
    return uids.map((uid) => db.findIdByRemoteId(folderId, String(uid))).filter((id) => id !== null);
  }

  async fetchHeaders(folderId: string, remoteIds: string[]): Promise<Map<string, HeaderMap>> {
    const { db, provider } = this.context;
    const folder = db.getFolder(folderId);
    if (!folder || remoteIds.length === 0) return new Map();
    await provider.connect();
    return provider.fetchHeaders(folder, remoteIds);
  }

  async listUids(folderId: string, filter?: UidFilter): Promise<UidListing | null> {
    const { db, provider } = this.context;
    const folder = db.getFolder(folderId);
    if (!folder) return null;
    await provider.connect();
    return provider.listUids(folder, filter);
  }

  /** Stores mail that was only on the server, and returns the ids of all that the folder still has here. */
  async download(folderId: string, uids: number[], uidValidity: number | null): Promise<string[]> {
    const { db, provider } = this.context;
    const stored = db.getFolder(folderId);
    if (!stored) return [];
    // The UIDs were listed earlier.
    const folder = { ...stored, uidValidity: uidValidity ?? stored.uidValidity };
    await provider.connect();
    const fetched = await provider.fetchEnvelopes(folder, uids);
    await assignUidsFrom(this.context, folder, fetched);
    const pending = new PendingChanges(db, folder);
    const unknown = fetched.filter(({ remoteId }) => pending.rowIdWithUid(remoteId) === null);
    await storeFetched(this.context, folder, unknown);
    const uidValidityNow = db.getFolder(folderId)?.uidValidity;
    if (uidValidityNow && uidValidityNow !== folder.uidValidity)
      throw new MailboxRenumberedError(uidValidityNow);
    return this.storedIds(folderId, uids);
  }
}
