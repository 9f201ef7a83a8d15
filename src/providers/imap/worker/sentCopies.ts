import type { Folder } from "../../../common/records/accounts";
import type { MessageSummary } from "../../../common/records/messages";
import { LEGACY_SEND_ID_HEADER, SEND_ID_HEADER } from "../../../core/mime/build";
import { isUid } from "../uids";
import { isRefusal } from "./errorKinds";
import type { FolderUpdates } from "./folderUpdates";
import type { WorkerContext } from "./workerContext";

const RECENT_SEND_MS = 10 * 60_000;
const SENT_RECHECK_MS = 4000;

interface RecentSend {
  sendId: string;
  /** The copy that stays. */
  keptUid: string;
  until: number;
}

/**
 * Keeps one copy of each send in Sent. Some servers file sent mail themselves. Their copy is deleted, but
 * only once ours is known to exist, and only if it carries this send's marker.
 */
export class SentCopies {
  constructor(
    private readonly context: WorkerContext,
    private readonly updates: FolderUpdates,
    private readonly syncFolder: (folderId: string) => Promise<unknown>,
  ) {}

  async fileInSent(
    sent: Folder,
    raw: Uint8Array,
    messageId: string,
    sendId: string,
    isRetry: boolean,
  ): Promise<void> {
    // An earlier try may have succeeded although its reply got lost.
    const earlier = isRetry ? await this.findEarlierCopies(sent, messageId, sendId) : [];
    const keptUid = earlier.at(-1) ?? (await this.context.provider.append(sent, raw, { seen: true }));
    this.remember(messageId, { sendId, keptUid });
    try {
      await this.updates.sync(sent);
      await this.deleteDuplicates(sent, messageId, sendId, keptUid);
    } catch (error) {
      console.warn("[sync] Sent could not be tidied:", error);
    }
    this.scheduleRecheck(sent);
  }

  private async findEarlierCopies(sent: Folder, messageId: string, sendId: string): Promise<string[]> {
    try {
      return await this.findCopies(sent, sendId);
    } catch (error) {
      if (!isRefusal(error)) throw error;
    }
    // Some servers can't search header fields, so sync the folder and search the local store.
    await this.updates.sync(sent);
    return this.listStoredCopies(sent, messageId).map(({ remoteId }) => remoteId);
  }

  private listStoredCopies(sent: Folder, messageId: string): MessageSummary[] {
    return this.context.db
      .listByMessageId(this.context.accountId, messageId)
      .filter(({ folderId, flags, remoteId }) => folderId === sent.id && !flags.deleted && isUid(remoteId));
  }

  /** UIDs of all copies of a send, ours and those that the server filed. */
  async findCopies(sent: Folder, sendId: string): Promise<string[]> {
    const { provider } = this.context;
    const current = await provider.searchHeader(sent, SEND_ID_HEADER, sendId);
    return [...current, ...(await provider.searchHeader(sent, LEGACY_SEND_ID_HEADER, sendId))];
  }

  /**
   * Some messages are sent in several parts, one for each group of recipients. If a part is sent after our copy was
   * filed, the server may file one more.
   */
  onPartSent(messageId: string): void {
    const send = this.readRecentSends()[messageId];
    if (!send) return;
    this.remember(messageId, send);
    const sent = this.context.folder("sent");
    if (sent) this.scheduleRecheck(sent);
  }

  async deleteDuplicatesOfSends(sent: Folder, messageIds: Iterable<string>): Promise<void> {
    if (this.context.isStopped) return;
    const recent = this.readRecentSends();
    for (const messageId of messageIds) {
      const send = recent[messageId];
      if (send) await this.deleteDuplicates(sent, messageId, send.sendId, send.keptUid).catch(() => {});
    }
  }

  private async deleteDuplicates(
    sent: Folder,
    messageId: string,
    sendId: string,
    keptUid: string,
  ): Promise<void> {
    const { db, provider } = this.context;
    if (!isUid(keptUid)) return;
    const copies = new Set(await this.findCopies(sent, sendId));
    const stored = this.listStoredCopies(sent, messageId);
    if (!copies.has(keptUid) || !stored.some(({ remoteId }) => remoteId === keptUid)) return;
    const doubles = stored.filter(({ remoteId }) => remoteId !== keptUid && copies.has(remoteId));
    if (doubles.length === 0) return;
    await provider.delete(
      sent,
      doubles.map(({ remoteId }) => remoteId),
    );
    db.deleteMessages(doubles.map(({ id }) => id));
    this.context.recountAndNotify(sent);
  }

  /** Servers file their copies within seconds. */
  private scheduleRecheck(sent: Folder): void {
    const look = () => {
      if (!this.context.isStopped) void this.syncFolder(sent.id);
    };
    if (!this.context.isStopped) setTimeout(look, SENT_RECHECK_MS).unref();
  }

  private get key(): string {
    return `sentDedupe:${this.context.accountId}`;
  }

  private readRecentSends(): Record<string, RecentSend> {
    const stored = this.context.db.getKv<Record<string, RecentSend | null> | null>(this.key, null) ?? {};
    const live = Object.entries(stored).filter(([, send]) => send && send.until > Date.now());
    return Object.fromEntries(live) as Record<string, RecentSend>;
  }

  private remember(messageId: string, { sendId, keptUid }: Omit<RecentSend, "until">): void {
    const send: RecentSend = { sendId, keptUid, until: Date.now() + RECENT_SEND_MS };
    this.context.db.setKv(this.key, { ...this.readRecentSends(), [messageId]: send });
  }
}
