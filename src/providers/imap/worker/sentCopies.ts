import type { Folder } from "../../../common/records/accounts";
import type { MessageSummary } from "../../../common/records/messages";
import type { FileSentPayload, SendPayload } from "../../../common/records/outbox";
import { LEGACY_SEND_ID_HEADER, SEND_ID_HEADER } from "../../../core/mime/build";
import { messageIdOf } from "../../../core/mime/messageId";
import { findQueuedSend } from "../queuedSend";
import { isUid } from "../uids";
import type { FolderUpdates } from "./folderUpdates";
import type { WorkerContext } from "./workerContext";

const RECENT_SEND_MS = 10 * 60_000;
const SENT_RECHECK_MS = 4000;

interface RecentSend {
  sendId: string;
  /** The copy that stays; empty until it is filed. */
  keptUid: string;
  /** The Message-IDs under which the server files its own copies, if it has named them. */
  serverIds?: string[];
  until: number;
}

/**
 * Keeps one copy of each send in Sent. Some servers file sent mail themselves. Their copy is deleted, but only once ours
 * is known to exist, and only if it carries this send's marker or a Message-ID that the server has named for it.
 */
export class SentCopies {
  constructor(
    private readonly context: WorkerContext,
    private readonly updates: FolderUpdates,
  ) {}

  async fileInSent(sent: Folder, raw: Uint8Array, letter: FileSentPayload, isRetry: boolean): Promise<void> {
    const { messageId, sendId } = letter;
    // An earlier try may have succeeded although its reply got lost.
    if (isRetry) await this.updates.sync(sent);
    const earlier = isRetry ? this.listStoredCopies(sent, messageId).at(-1) : undefined;
    const copy = withMessageId(raw, messageId);
    const keptUid = earlier?.remoteId ?? (await this.context.provider.append(sent, copy, { seen: true }));
    this.remember(messageId, { sendId, keptUid });
    try {
      await this.updates.sync(sent);
      await this.deleteDuplicatesOfSends(sent, new Set([messageId]));
    } catch (error) {
      console.warn("[sync] Sent could not be tidied:", error);
    }
    this.scheduleRecheck(sent);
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
   * filed, the server may file one more. `serverId` is the Message-ID that the server has named for its copy.
   */
  onPartSent({ envelope, sendId }: SendPayload, serverId?: string): void {
    const messageId = serverId ? this.adoptMessageId(envelope.messageId, serverId) : envelope.messageId;
    const { keptUid = "", serverIds = [] } = this.readRecentSends()[messageId] ?? {};
    this.remember(messageId, { sendId, keptUid, serverIds: serverId ? [...serverIds, serverId] : serverIds });
    const sent = this.context.folder("sent");
    if (sent && keptUid) this.scheduleRecheck(sent);
  }

  /**
   * People answer the Message-ID that the server has sent, so the letter takes over that of its first part. Returns the
   * letter's Message-ID.
   */
  private adoptMessageId(messageId: string, serverId: string): string {
    const { db, accountId } = this.context;
    const { parts, sentCopy } = findQueuedSend(db, accountId, messageId);
    if (serverId === messageId || sentCopy?.payload.parts !== parts.length) return messageId;
    db.transaction(() => {
      for (const { id, payload } of parts)
        db.updateOutboxPayload(id, { ...payload, envelope: { ...payload.envelope, messageId: serverId } });
      db.updateOutboxPayload(sentCopy.id, { ...sentCopy.payload, messageId: serverId });
      db.tracking.setMessageId(messageId, serverId);
    });
    return serverId;
  }

  async deleteDuplicatesOfSends(sent: Folder, arrived: ReadonlySet<string>): Promise<void> {
    if (this.context.isStopped) return;
    for (const [messageId, send] of Object.entries(this.readRecentSends())) {
      const messageIds = [...new Set([messageId, ...(send.serverIds ?? [])])];
      if (messageIds.some((id) => arrived.has(id)))
        await this.deleteDuplicates(sent, messageIds, send).catch(() => {});
    }
  }

  private async deleteDuplicates(sent: Folder, messageIds: string[], send: RecentSend): Promise<void> {
    const { db, provider } = this.context;
    const stored = messageIds.flatMap((id) => this.listStoredCopies(sent, id));
    if (stored.length < 2) return;
    const marked = send.serverIds?.length ? null : await this.findCopies(sent, send.sendId);
    const copies = stored.filter(({ remoteId }) => marked?.includes(remoteId) ?? true);
    const doubles = copies.filter(({ remoteId }) => remoteId !== send.keptUid);
    if (doubles.length === 0 || doubles.length === copies.length) return;
    await provider.delete(
      sent,
      doubles.map(({ remoteId }) => remoteId),
    );
    db.deleteMessages(doubles.map(({ id }) => id));
    this.context.recountAndNotify(sent);
  }

  /** Servers file their copies within seconds. If this fails, the next pass looks again and reports why. */
  private scheduleRecheck(sent: Folder): void {
    setTimeout(() => void this.updates.sync(sent).catch(() => {}), SENT_RECHECK_MS).unref();
  }

  private get key(): string {
    return `sentDedupe:${this.context.accountId}`;
  }

  private readRecentSends(): Record<string, RecentSend> {
    const stored = this.context.db.getKv<Record<string, RecentSend | null> | null>(this.key, null) ?? {};
    const live = Object.entries(stored).filter(([, send]) => send && send.until > Date.now());
    return Object.fromEntries(live) as Record<string, RecentSend>;
  }

  private remember(messageId: string, news: Omit<RecentSend, "until">): void {
    const recent = this.readRecentSends();
    const send: RecentSend = { ...recent[messageId], ...news, until: Date.now() + RECENT_SEND_MS };
    this.context.db.setKv(this.key, { ...recent, [messageId]: send });
  }
}

/** The same message with this Message-ID. */
function withMessageId(raw: Uint8Array, messageId: string): Uint8Array {
  const bytes = Buffer.from(raw.buffer, raw.byteOffset, raw.length);
  const [before, after] = [messageIdOf(bytes), `<${messageId}>`];
  if (!before || before === after) return raw;
  const at = bytes.indexOf(before);
  return Buffer.concat([bytes.subarray(0, at), Buffer.from(after), bytes.subarray(at + before.length)]);
}
