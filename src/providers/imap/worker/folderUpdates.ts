import type { Folder } from "../../../common/records/accounts";
import type { MessageEnvelope, MessageFlags } from "../../../common/records/messages";
import type { FlagUpdate } from "../../../common/records/sync";
import { Rounds } from "../../../core/rounds";
import { inTurns, nextTurn } from "../../../core/turns";
import { type KnownMessage, MailboxRebuiltError, type SyncFolderResult } from "../../mailProvider";
import type { FolderState } from "../cursor";
import { FolderStates } from "./folderStates";
import { InboxNews } from "./inboxNews";
import { PendingChanges } from "./pendingChanges";
import { forgetPlaces, forgetUids, notePlace, pairRows, placeUnplaced } from "./places";
import { storeArrived } from "./storeArrived";
import type { WorkerContext } from "./workerContext";

const FLAGS_AT_LEAST = 200;
const LEAVING_AT_LEAST = 1000;
const FETCHED_AT_ONCE = 500;
const FLAGS = ["seen", "flagged", "answered", "deleted"] as const;

/** Syncs the server's mail into the store, folder by folder. */
export class FolderUpdates {
  readonly news: InboxNews;
  /** Called for new mail in Sent, before all other listeners. */
  onSentArrivals = async (_sent: Folder, _messageIds: ReadonlySet<string>): Promise<void> => {};
  private readonly rounds = new Map<string, Rounds>();
  private readonly states: FolderStates;

  constructor(private readonly context: WorkerContext) {
    this.news = new InboxNews(context);
    this.states = new FolderStates(context);
    context.syncFolder = (folder) => this.sync(folder);
  }

  /** Only one sync runs per folder at a time: two would both announce a new message. */
  sync({ id }: Folder): Promise<void> {
    const rounds = this.rounds.get(id) ?? new Rounds(() => this.syncOnce(id));
    this.rounds.set(id, rounds);
    return rounds.ask();
  }

  async settled(): Promise<void> {
    await Promise.all([...this.rounds.values()].map((rounds) => rounds.settled()));
  }

  /** For folders whose state the server has just reported. */
  async syncChanged(folder: Folder, state: FolderState | undefined): Promise<void> {
    if (await this.states.needsSync(folder, state)) await this.sync(folder);
  }

  private async syncOnce(folderId: string): Promise<void> {
    const { db, provider, options } = this.context;
    const folder = db.getFolder(folderId);
    if (!folder || this.context.isStopped) return;
    let isChanged = false;
    let result: SyncFolderResult;
    try {
      isChanged = this.applyFlags(folder, await placeUnplaced(this.context, folder));
      const pending = new PendingChanges(db, folder);
      result = await provider.syncFolder(folder, {
        known: () => this.knownIn(folder),
        isKnown: (uid) => db.findByRemoteId(folder.id, uid) !== null || pending.isLeaving(uid),
        initialWindowDays: options.initialWindowDays,
        state: this.states.get(folderId),
      });
    } catch (error) {
      if (!(error instanceof MailboxRebuiltError)) throw error;
      await forgetPlaces(this.context, folder, error.uidValidity);
      return this.syncOnce(folderId);
    }
    if (!db.getFolder(folder.id)) return;

    this.states.wasSynced(folderId);
    await db.writeInTurns(result.flagUpdates, FLAGS_AT_LEAST, (batch) => {
      isChanged = this.applyFlags(folder, batch) || isChanged;
    });
    const { cursor, uidValidity, upserts, removed } = result;
    isChanged ||= upserts.length + removed.length > 0;
    const sentNow = new Set<string>();
    try {
      await this.storeNew({ ...folder, uidValidity }, result, sentNow);
      if (this.context.isStopped) return;
      await this.removeGone(folder, result.removed);
      if (cursor !== folder.syncCursor) db.setFolderCursor(folder.id, cursor, uidValidity);
    } finally {
      // Even if the connection was lost: the next run doesn't treat stored mail as new.
      if (isChanged) db.recountFolder(folder.id);
      if (sentNow.size > 0) await this.onSentArrivals(folder, sentNow);
      await this.news.announce(folder, isChanged);
    }
  }

  private async knownIn(folder: Folder): Promise<Map<string, KnownMessage>> {
    const { db } = this.context;
    const known: Map<string, KnownMessage> = await db.listRemoteIds(folder.id);
    await inTurns(new PendingChanges(db, folder).leavingUids, LEAVING_AT_LEAST, (uids) => {
      for (const uid of uids) known.set(uid, { seen: true, flagged: false });
    });
    return known;
  }

  /** Fetches the next batch while storing the current one. Collects the Message-IDs of new mail in Sent. */
  private async storeNew(
    folder: Folder,
    { upserts, remaining, newsFrom }: SyncFolderResult,
    sentNow: Set<string>,
  ): Promise<void> {
    const { db, provider, accountId, events } = this.context;
    const isNews = ({ remoteId }: MessageEnvelope) => this.news.isNews(folder, remoteId, newsFrom);
    let coming = Promise.resolve(upserts);
    for (let next = 0; !this.context.isStopped; next += FETCHED_AT_ONCE) {
      const batch = await this.adoptMoved(folder, await coming);
      // The newest first, so that after an interruption all later mail counts as new.
      if (folder.syncCursor === null) batch.reverse();
      const uids = remaining.slice(next, next + FETCHED_AT_ONCE);
      if (uids.length > 0) {
        coming = provider.fetchEnvelopes(folder, uids);
        // Its error is handled when it is awaited.
        coming.catch(() => {});
      }
      await nextTurn();
      await storeArrived(this.context, folder, batch, isNews);
      if (folder.role === "sent") for (const { messageId } of batch) sentNow.add(messageId ?? "");
      if (uids.length === 0) break;
      if (next > 0) continue;
      db.recountFolder(folder.id);
      events.onMessagesChanged?.(accountId, folder.id);
    }
  }

  /** Returns false if no flag changed. */
  private applyFlags(folder: Folder, updates: readonly FlagUpdate[]): boolean {
    const { db } = this.context;
    const pending = new PendingChanges(db, folder);
    const alike = new Map<string, { ids: string[]; flags: Partial<MessageFlags> }>();
    for (const { remoteId, flags: onServer } of updates) {
      const id = db.findByRemoteId(folder.id, remoteId);
      const held = id && db.getMessage(id);
      if (!held) continue;
      const flags = pending.over(id, onServer);
      if (FLAGS.every((name) => flags[name] === held.flags[name])) continue;
      const key = JSON.stringify(Object.entries(flags).sort());
      const group = alike.get(key) ?? { ids: [] as string[], flags };
      group.ids.push(id);
      alike.set(key, group);
    }
    for (const { ids, flags } of alike.values()) db.setFlags(ids, flags);
    return alike.size > 0;
  }

  /**
   * A message that was moved locally before the server moved it is stored without a UID. When the server
   * lists it, it is matched to that row instead of being stored again. Returns the envelopes that are new.
   */
  private async adoptMoved(folder: Folder, envelopes: MessageEnvelope[]): Promise<MessageEnvelope[]> {
    const { db } = this.context;
    if (envelopes.length === 0) return envelopes;
    const pending = new PendingChanges(db, folder);
    const unknown = envelopes.filter(
      (envelope) => !db.findByRemoteId(folder.id, envelope.remoteId) && !pending.isLeavingMail(envelope),
    );
    const adopted = await pairRows(pending, await db.listUnplaced(folder.id), unknown);
    for (const [{ id }, { remoteId }] of adopted) notePlace(this.context, id, folder, remoteId);
    // Another device may have changed the flags of mail that was moved here, adopted just now or a moment ago.
    this.applyFlags(folder, envelopes);
    const known = new Set(adopted.values());
    return unknown.filter((envelope) => !known.has(envelope));
  }

  private async removeGone(folder: Folder, removed: readonly string[]): Promise<void> {
    if (removed.length === 0) return;
    const { db, events, accountId } = this.context;
    const held = removed
      .map((remoteId) => db.findByRemoteId(folder.id, remoteId))
      .filter((id) => id !== null);
    // Queued moves may have taken mail out of the folder that later moves bring back. Such mail only loses
    // its UID.
    const { moving } = new PendingChanges(db, folder);
    const returning = held.filter((id) => moving.has(id));
    const gone = held.filter((id) => !moving.has(id));
    await forgetUids(this.context, folder, returning);
    if (folder.role === "drafts") events.onDraftCopiesGone?.(accountId, db.getMessages(gone));
    await this.context.deleteMessages(gone);
  }
}
