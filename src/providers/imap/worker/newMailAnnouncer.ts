import type { Folder } from "../../../common/records/accounts";
import type { WorkerContext } from "./workerContext";

/** Announces new inbox mail exactly once, even if the program was killed in between. */
export class NewMailAnnouncer {
  constructor(private readonly context: WorkerContext) {}

  /** Passes new mail to the services before it is announced, including mail left over from an earlier run. */
  async announce(folder: Folder, isChanged: boolean): Promise<void> {
    const { db, accountId, events } = this.context;
    const arrivalIds = folder.role === "inbox" ? db.listUnannouncedMail(accountId) : [];
    const listStillInInbox = () =>
      db.getMessages(arrivalIds).filter(({ folderId }) => folderId === folder.id);
    const arrivals = listStillInInbox();
    if (arrivals.length > 0) {
      await events.onInboxArrivals?.(accountId, arrivals).catch((error) => console.warn("[sync]", error));
    }
    if (isChanged || arrivalIds.length > 0) events.onMessagesChanged?.(accountId, folder.id);
    // A stop meanwhile may have interrupted the services: the next start runs them again.
    if (arrivalIds.length === 0 || this.context.isStopped) return;
    const fresh = listStillInInbox().filter(({ flags }) => !flags.seen);
    if (fresh.length > 0) events.onNewMail?.(accountId, fresh);
    db.markAnnounced(arrivalIds);
  }
}
