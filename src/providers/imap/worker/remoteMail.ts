import type { HeaderMap } from "../../../common/records/categories";
import type { MessageSummary } from "../../../common/records/messages";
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
    const beforeDate = db.oldestMessageDate(folderId) ?? new Date().toISOString();
    await provider.connect();
    const older = await provider.backfill(folder, { beforeDate, limit, known });
    await assignUidsFrom(this.context, folder, older.envelopes);
    const envelopes = older.envelopes.filter(
      ({ remoteId }) => !known.has(remoteId) && !db.findIdByRemoteId(folderId, remoteId),
    );
    if (envelopes.length > 0) {
      await storeFetched(this.context, folder, envelopes);
      this.context.recountAndNotify(folder);
    }
    return { pulled: envelopes.length, exhausted: older.exhausted };
  }

  /** Searches one folder, or the inbox, and stores the results. */
  async search(query: string, folderId: string | undefined, limit: number): Promise<MessageSummary[]> {
    const { db, provider } = this.context;
    const folder = folderId ? db.getFolder(folderId) : this.context.folder("inbox");
    await provider.connect();
    const found = await provider.searchServer(query, folder, limit);
    if (!folder || found.length === 0) return [];
    await assignUidsFrom(this.context, folder, found);
    const pending = new PendingChanges(db, folder);
    const envelopes = found
      .filter(
        (envelope) =>
          !pending.matchesMovedOutMail(envelope) && !isNewSinceSync(folder, Number(envelope.remoteId)),
      )
      .map((envelope) => {
        const id = db.findIdByRemoteId(folder.id, envelope.remoteId) ?? envelope.id;
        return { ...envelope, id, flags: pending.withLocalFlags(id, envelope.flags) };
      });
    await storeFetched(this.context, folder, envelopes);
    return db.getMessages(envelopes.map(({ id }) => id));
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
    return uids.map((uid) => db.findIdByRemoteId(folderId, String(uid))).filter((id) => id !== null);
  }
}
