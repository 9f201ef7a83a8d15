import type { Folder } from "../../../common/records/accounts";
import type { MessageEnvelope, MessageFlags } from "../../../common/records/messages";
import type { FlagUpdate } from "../../../common/records/sync";
import { Rounds } from "../../../core/rounds";
import { inTurns, isTurnOver, nextTurn } from "../../../core/turns";
import type { KnownMessage, SyncFolderResult } from "../../mailProvider";
import { isUid } from "../uids";
import { PendingChanges } from "./pendingChanges";
import { storeArrived } from "./storeArrived";
import type { WorkerContext } from "./workerContext";

const FLAGS_AT_LEAST = 200;
const LEAVING_AT_LEAST = 1000;
const FETCHED_AT_ONCE = 500;

/** Brings what is on the server into the store, folder by folder. */
export class FolderUpdates {
  /** By folder: mail that is no news when it shows up. */
  private readonly quietUids = new Map<string, Set<string>>();
  /** Hears of mail that is new in Sent before anybody else does. */
  onSentArrivals = async (_sent: Folder, _arrivals: MessageEnvelope[]): Promise<void> => {};
  private readonly rounds = new Map<string, Rounds>();

  constructor(private readonly context: WorkerContext) {}

  /** One at a time for each folder: two would both take a new message for news. */
  sync({ id }: Folder): Promise<void> {
    const rounds = this.rounds.get(id) ?? new Rounds(() => this.syncOnce(id));
    this.rounds.set(id, rounds);
    return rounds.ask();
  }

  /** The person has moved this mail into the folder, so nobody needs to hear that it arrived. */
  keepQuietAbout(folderId: string, uids: Iterable<string>): void {
    this.quietUids.set(folderId, new Set([...(this.quietUids.get(folderId) ?? []), ...uids]));
  }

  async settled(): Promise<void> {
    await Promise.all([...this.rounds.values()].map((rounds) => rounds.settled()));
  }

  private async syncOnce(folderId: string): Promise<void> {
    const { db, provider, options } = this.context;
    const folder = db.getFolder(folderId);
    if (!folder || this.context.isStopped) return;
    const known: Map<string, KnownMessage> = await db.listRemoteIds(folder.id);
    await inTurns(new PendingChanges(db, folder).leavingUids, LEAVING_AT_LEAST, (uids) => {
      for (const uid of uids) known.set(uid, { seen: true, flagged: false });
    });
    const { initialWindowDays } = options;
    const result = await provider.syncFolder(folder, { known, initialWindowDays });
    if (!db.getFolder(folder.id)) return;
    const { cursor, uidValidity, full } = result;

    await inTurns(result.flagUpdates, FLAGS_AT_LEAST, (batch) => this.applyFlags(folder, batch));
    const isRebuilt =
      folder.uidValidity !== null && uidValidity !== null && folder.uidValidity !== uidValidity;
    if (isRebuilt) {
      await this.empty(folder);
      db.setFolderCursor(folder.id, null, uidValidity);
    }
    const arrivals: MessageEnvelope[] = [];
    try {
      await this.storeNew({ ...folder, uidValidity }, result, arrivals);
      if (this.context.isStopped) return;
      if (!isRebuilt) await this.removeGone(folder, result.removed);
      db.setFolderCursor(folder.id, cursor, uidValidity);
    } finally {
      // Also when the line broke meanwhile: what is stored is no news for the next run.
      db.recountFolder(folder.id);
      if (folder.role === "sent" && arrivals.length > 0) await this.onSentArrivals(folder, arrivals);
      await this.announce(folder, full ? [] : arrivals);
    }
  }

  /** Adds to `stored` as it goes. While one batch is stored, the next one is on its way. */
  private async storeNew(
    folder: Folder,
    { upserts, remaining }: SyncFolderResult,
    stored: MessageEnvelope[],
  ): Promise<void> {
    const { db, provider, accountId, events } = this.context;
    let coming = Promise.resolve(upserts);
    for (let next = 0; !this.context.isStopped; next += FETCHED_AT_ONCE) {
      const batch = this.adoptMoved(folder, await coming);
      const uids = remaining.slice(next, next + FETCHED_AT_ONCE);
      if (uids.length > 0) {
        coming = provider.fetchEnvelopes(folder, uids);
        // Its failure is met when its turn has come.
        coming.catch(() => {});
      }
      await nextTurn();
      await storeArrived(this.context, folder, batch);
      stored.push(...batch);
      if (uids.length === 0) break;
      if (next > 0) continue;
      db.recountFolder(folder.id);
      events.onMessagesChanged?.(accountId, folder.id);
    }
  }

  private applyFlags(folder: Folder, updates: FlagUpdate[]): void {
    const { db } = this.context;
    const pending = new PendingChanges(db, folder);
    const alike = new Map<string, { ids: string[]; flags: Partial<MessageFlags> }>();
    for (const { remoteId, flags: onServer } of updates) {
      const id = db.findByRemoteId(folder.id, remoteId);
      if (!id) continue;
      const flags = pending.over(id, onServer);
      const key = JSON.stringify(Object.entries(flags).sort());
      const group = alike.get(key) ?? { ids: [] as string[], flags };
      group.ids.push(id);
      alike.set(key, group);
    }
    for (const { ids, flags } of alike.values()) db.setFlags(ids, flags);
  }

  /** The server has numbered the folder anew, so nothing held of it can be found there again. */
  private async empty(folder: Folder): Promise<void> {
    const { db, accountId } = this.context;
    const held = await db.listRemoteIds(folder.id);
    const { moving } = new PendingChanges(db, folder);
    const ids = [...held.values()].map(({ id }) => id).filter((id) => !moving.has(id));
    await this.context.deleteMessages(ids);
    if (folder.role !== "drafts") return;
    for (const draft of db.listDraftPlaces()) {
      if (draft.accountId === accountId) db.setRemoteDraftId(draft.id, null);
    }
  }

  /**
   * A message moved here before the server had moved it is held without its UID. When the server
   * lists it, it is that message and no new one. Answers the envelopes that are new.
   */
  private adoptMoved(folder: Folder, envelopes: MessageEnvelope[]): MessageEnvelope[] {
    const { db } = this.context;
    if (envelopes.length === 0) return envelopes;
    const pending = new PendingChanges(db, folder);
    const waiting = new Map<string, string>();
    for (const { id, messageId } of db.listUnplaced(folder.id)) if (messageId) waiting.set(messageId, id);
    return envelopes.filter(({ remoteId, messageId }) => {
      if (db.findByRemoteId(folder.id, remoteId) || pending.isLeaving(remoteId)) return false;
      const id = waiting.get(messageId ?? "");
      if (!id) return true;
      waiting.delete(messageId ?? "");
      db.setRemoteId(id, remoteId);
      return false;
    });
  }

  private async removeGone(folder: Folder, removed: string[]): Promise<void> {
    const { db, provider } = this.context;
    if (removed.length === 0) return;
    const pending = new PendingChanges(db, folder);
    const gone: string[] = [];
    for (const remoteId of removed) {
      if (isTurnOver()) await nextTurn();
      const id = db.findByRemoteId(folder.id, remoteId);
      if (!id) continue;
      if (isUid(remoteId)) {
        gone.push(id);
        continue;
      }
      if (pending.moving.has(id)) continue;
      // The move is over, but nobody has told the new UID.
      const messageId = db.getMessage(id)?.messageId;
      const uid = messageId && (await provider.searchHeader?.(folder, "Message-ID", messageId))?.at(-1);
      if (uid && !db.findByRemoteId(folder.id, uid)) db.setRemoteId(id, uid);
      else gone.push(id);
    }
    await this.context.deleteMessages(gone);
  }

  private async announce(folder: Folder, envelopes: MessageEnvelope[]): Promise<void> {
    const { db, accountId, events } = this.context;
    const quiet = this.quietUids.get(folder.id);
    const arrivals = envelopes.filter(({ remoteId }) => !quiet?.delete(remoteId));
    const isNews = folder.role === "inbox" && arrivals.length > 0;
    if (isNews)
      await events.onInboxArrivals?.(accountId, arrivals).catch((error) => console.warn("[sync]", error));
    events.onMessagesChanged?.(accountId, folder.id);
    if (!isNews) return;
    const fresh = arrivals
      .filter(({ flags }) => !flags.seen)
      .map(({ id }) => db.getMessage(id))
      .filter((message) => message !== null)
      .filter(({ folderId, flags }) => folderId === folder.id && !flags.seen);
    if (fresh.length > 0) events.onNewMail?.(accountId, fresh);
  }
}
