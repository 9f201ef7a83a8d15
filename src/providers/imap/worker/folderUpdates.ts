import type { Folder } from "../../../common/records/accounts";
import type { MessageEnvelope, MessageFlags, MessageSummary } from "../../../common/records/messages";
import type { FlagUpdate } from "../../../common/records/sync";
import { inTurns, nextTurn } from "../../../core/turns";
import type { KnownMessage, SyncFolderResult } from "../../mailProvider";
import { PendingChanges } from "./pendingChanges";
import type { WorkerContext } from "./workerContext";

const STORED_AT_ONCE = 20;
const FLAGS_AT_ONCE = 1000;
const FETCHED_AT_ONCE = 500;
const DELETED_AT_ONCE = 100;
const isUid = (remoteId: string) => /^\d+$/.test(remoteId);

interface Run {
  again: boolean;
  done: Promise<void>;
}

/** Brings what is on the server into the store, folder by folder. */
export class FolderUpdates {
  /** Per folder, UIDs that a move made for the person has put there: no news when they show up. */
  readonly quietUids = new Map<string, Set<string>>();
  private readonly runs = new Map<string, Run>();

  constructor(
    private readonly context: WorkerContext,
    private readonly onSentArrivals: (sent: Folder, envelopes: MessageEnvelope[]) => Promise<void>,
  ) {}

  /**
   * One run a folder at a time: two would both take a new message for news. Who asks during a run
   * waits for it and for one more.
   */
  sync(folder: Folder): Promise<void> {
    const running = this.runs.get(folder.id);
    if (running) {
      running.again = true;
      return running.done;
    }
    const run: Run = { again: false, done: Promise.resolve() };
    run.done = this.syncWhileAsked(folder, run).finally(() => this.runs.delete(folder.id));
    this.runs.set(folder.id, run);
    return run.done;
  }

  async settled(): Promise<void> {
    await Promise.allSettled([...this.runs.values()].map(({ done }) => done));
  }

  private async syncWhileAsked(folder: Folder, run: Run): Promise<void> {
    const { db } = this.context;
    let current: Folder | null = folder;
    do {
      run.again = false;
      await this.syncOnce(current);
      current = db.getFolder(folder.id);
    } while (run.again && current && !this.context.isStopped);
  }

  private async syncOnce(folder: Folder): Promise<void> {
    const { db, provider, options } = this.context;
    const known: Map<string, KnownMessage> = await db.listRemoteIds(folder.id);
    for (const uid of new PendingChanges(db, folder).leavingUids)
      known.set(uid, { seen: true, flagged: false });
    const { initialWindowDays } = options;
    const result = await provider.syncFolder(folder, { known, initialWindowDays });
    if (!db.getFolder(folder.id)) return;
    const { cursor, uidValidity, full } = result;

    await inTurns(result.flagUpdates, FLAGS_AT_ONCE, (batch) => this.applyFlags(folder, batch));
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
      await this.store(folder, batch);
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
    await inTurns(ids, DELETED_AT_ONCE, (batch) => db.deleteMessages(batch));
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
    const { moving } = new PendingChanges(db, folder);
    const gone: string[] = [];
    for (const remoteId of removed) {
      const id = db.findByRemoteId(folder.id, remoteId);
      if (!id) continue;
      if (isUid(remoteId)) {
        gone.push(id);
        continue;
      }
      if (moving.has(id)) continue;
      // The move is over, but nobody has told the new UID.
      const messageId = db.getMessage(id)?.messageId;
      const uid = messageId && (await provider.searchHeader?.(folder, "Message-ID", messageId))?.at(-1);
      if (uid && !db.findByRemoteId(folder.id, uid)) db.setRemoteId(id, uid);
      else gone.push(id);
    }
    await inTurns(gone, DELETED_AT_ONCE, (batch) => db.deleteMessages(batch));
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

  /** Older mail, page by page, as the person scrolls past what is here. */
  async loadOlder(folderId: string, limit: number): Promise<{ pulled: number; exhausted: boolean }> {
    const { db, provider } = this.context;
    const folder = db.getFolder(folderId);
    if (!folder) return { pulled: 0, exhausted: true };
    const held = await db.listRemoteIds(folderId);
    const known = new Set([...held.keys(), ...new PendingChanges(db, folder).leavingUids]);
    const beforeDate = db.oldestMessageDate(folderId) ?? new Date().toISOString();
    await provider.connect();
    const older = await provider.backfill(folder, { beforeDate, limit, known });
    const envelopes = older.filter(
      ({ remoteId }) => !known.has(remoteId) && !db.findByRemoteId(folderId, remoteId),
    );
    if (envelopes.length > 0) {
      await this.store(folder, envelopes);
      this.context.folderChanged(folder);
    }
    return { pulled: envelopes.length, exhausted: older.length < limit };
  }

  async search(query: string, folderId: string | undefined, limit: number): Promise<MessageSummary[]> {
    const { db, provider } = this.context;
    const folder = folderId ? db.getFolder(folderId) : this.context.folder("inbox");
    await provider.connect();
    const found = await provider.searchServer(query, folder, limit);
    if (!folder || found.length === 0) return [];
    const pending = new PendingChanges(db, folder);
    const envelopes = found
      .filter(({ remoteId }) => !pending.isLeaving(remoteId))
      .map((envelope) => {
        const id = db.findByRemoteId(folder.id, envelope.remoteId) ?? envelope.id;
        return { ...envelope, id, flags: pending.over(id, envelope.flags) };
      });
    await this.store(folder, envelopes);
    return envelopes.map(({ id }) => db.getMessage(id)).filter((message) => message !== null);
  }

  /** Forgets a folder that is gone from the server, and its mail with it. */
  async drop(folder: Folder): Promise<void> {
    const { db, accountId } = this.context;
    // Mail that was to go there is still where it was.
    for (const { id: rowId, payload } of db.listOutbox(accountId)) {
      if (payload?.kind !== "move" || payload.toFolderId !== folder.id) continue;
      const source = db.getFolder(payload.fromFolderId);
      if (!source) continue;
      for (const [index, id] of payload.ids.entries()) {
        const remoteId = payload.remoteIds[index];
        if (db.getMessage(id)?.folderId !== folder.id || !remoteId) continue;
        db.moveMessages([id], source.id);
        if (!db.findByRemoteId(source.id, remoteId)) db.setRemoteId(id, remoteId);
      }
      db.removeOutbox(rowId);
      this.context.folderChanged(source);
    }
    const ids = [...(await db.listRemoteIds(folder.id)).values()].map(({ id }) => id);
    await inTurns(ids, DELETED_AT_ONCE, (batch) => db.deleteMessages(batch));
    db.deleteFolder(folder.id);
  }

  private async store(folder: Folder, envelopes: MessageEnvelope[]): Promise<void> {
    const { db } = this.context;
    if (folder.role === "inbox") await this.fillMissingHeaders(folder, envelopes);
    await db.cats.warmUp();
    await inTurns(envelopes, STORED_AT_ONCE, (batch) => {
      db.transaction(() => {
        for (const envelope of batch) this.rethread(envelope);
        db.upsertMessages(batch);
      });
    });
  }

  /** An answer belongs to the conversation of the message that it answers. */
  private rethread(envelope: MessageEnvelope): void {
    const { threadId, messageId } = envelope;
    if (threadId === messageId) return;
    envelope.threadId = this.context.db.findByMessageId(threadId)?.threadId ?? threadId;
  }

  /** Some servers leave the header fields out of a large answer; the tabs need them. */
  private async fillMissingHeaders(folder: Folder, envelopes: MessageEnvelope[]): Promise<void> {
    const { provider } = this.context;
    const without = envelopes.filter(({ categoryHints }) => !categoryHints?.headers);
    if (without.length === 0 || !provider.fetchHeaders) return;
    const ids = without.map(({ remoteId }) => remoteId);
    const fetched = await provider.fetchHeaders(folder, ids).catch(() => null);
    for (const envelope of without) {
      const headers = fetched?.get(envelope.remoteId);
      if (headers) envelope.categoryHints = { ...envelope.categoryHints, headers };
    }
  }
}
