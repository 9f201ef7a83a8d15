import { isDeepStrictEqual } from "node:util";
import { isConnectionError } from "../../../common/errors";
import type { Folder } from "../../../common/records/accounts";
import type { MessageBody, MessageSummary } from "../../../common/records/messages";
import type { SecurityOutcome } from "../../../common/records/security";
import { nowIso } from "../../../core/ids";
import { findFailedAuthCheck } from "../../../core/mime/authResults";
import type { BodyTexts } from "../../../core/mime/bodyTexts";
import { toMessageBody } from "../../../core/mime/parse";
import { Rounds } from "../../../core/rounds";
import { wrapperVerdict } from "../../../core/secure/inbound";
import { nextTurn } from "../../../core/turns";
import { type FetchedBody, MailboxRenumberedError } from "../../mailProvider";
import { isUid } from "../uids";
import { isAccountWide } from "./errorKinds";
import { recordReadReceipt } from "./recordReadReceipt";
import type { WorkerContext } from "./workerContext";

type Content = Omit<FetchedBody, "raw" | "arrivedAt" | "isMdn">;

/** In how many places a message is looked for. Some servers renumber a folder each time it is opened. */
const PLACES_MAX = 3;
/** Larger messages have files, which are not worth the download. */
const ANSWERED_BYTES_MAX = 500_000;

/** What remains of a decrypted message that may have been changed: no file, and no text for the list and the search. */
const onlyText = (received: Content, { searchText }: BodyTexts): Content => ({
  ...received,
  body: { ...received.body, text: searchText, html: null },
  searchTexts: { snippet: "", searchText: "" },
  attachments: [],
});

/** Downloads whole messages, and does everything that can only be done with the whole message. */
export class BodyDownloads {
  private readonly running = new Map<string, Promise<void>>();
  private readonly prefetches = new Rounds(() => this.prefetchNewest());
  /** Messages that the server refuses are tried again only when the user opens them. */
  private readonly unreadable = new Set<string>();

  constructor(private readonly context: WorkerContext) {}

  /** Downloads a message. A second call for the same message waits for the running download. */
  fetch(messageId: string, { skipsListRefresh = false } = {}): Promise<void> {
    const running = this.running.get(messageId);
    if (running) return running;
    const download = this.download(messageId, skipsListRefresh).finally(() => this.running.delete(messageId));
    this.running.set(messageId, download);
    return download;
  }

  async whenIdle(): Promise<void> {
    await Promise.allSettled([this.prefetches.whenIdle(), ...this.running.values()]);
  }

  /**
   * Starts to download the newest inbox messages, so that they open immediately. Nothing waits for them: new mail must
   * appear however long they take.
   */
  prefetch(): void {
    this.prefetches.run().catch((error) => console.warn("[sync] prefetching failed:", error));
  }

  private async prefetchNewest(): Promise<void> {
    const { db, options, events, accountId } = this.context;
    if (options.prefetchBodies < 1 || this.context.isStopped) return;
    const inbox = this.context.folder("inbox");
    if (!inbox) return;
    let fetched = 0;
    for (const { id, bodyCached } of db.listMessages({ folderId: inbox.id, limit: options.prefetchBodies })) {
      if (this.context.isStopped) return;
      if (bodyCached || this.unreadable.has(id)) continue;
      try {
        await this.fetch(id);
        fetched++;
      } catch (error) {
        if (isAccountWide(error)) break;
        this.unreadable.add(id);
      }
    }
    if (fetched > 0) events.onMessagesChanged?.(accountId, inbox.id);
  }

  private async download(id: string, skipsListRefresh: boolean): Promise<void> {
    const { db, events, accountId } = this.context;
    const downloaded = await this.fetchWhereItIs(id);
    const message = db.getMessage(id);
    const folder = message && db.getFolder(message.folderId);
    if (!downloaded || !folder) return;
    const content = await this.unwrap(downloaded, message, folder);
    const before = db.getMessage(id)?.category;
    if (!before) return;

    // A text that was decrypted stays readable when its key is locked or gone.
    if (db.getSecurityOutcome(id)?.decrypted && !content.body.security?.decrypted) return;
    const body: MessageBody = { ...content.body, messageId: id };
    // A message that is read again with a new key must keep no file from its unverified wrapper.
    if (!isDeepStrictEqual(db.getSecurityOutcome(id), body.security)) db.deleteAttachments(id);
    db.setBody(body, content.searchTexts);
    const category = db.getMessage(id)?.category ?? before;
    if (category !== before) events.onCategoryChanged?.(accountId, [{ id, from: before, to: category }]);

    const attachments = db.upsertAttachments(
      content.attachments.map(({ content: _, ...attachment }) => ({ ...attachment, messageId: id })),
    );
    await nextTurn();
    db.risk.assess(id);
    for (const [position, { id: attachmentId, filename }] of attachments.entries()) {
      const bytes = content.attachments[position]?.content;
      if (bytes) await this.storeAttachment(id, attachmentId, filename, bytes);
    }
    db.joinConversation(message, [...content.references, content.inReplyTo ?? ""]);
    if (!skipsListRefresh) this.fetchAnswered(body);
    this.recordCorrespondents(message, folder);
    if (downloaded.isMdn) await recordReadReceipt(this.context, downloaded.raw);
    if (!skipsListRefresh) events.onMessagesChanged?.(accountId, folder.id);
  }

  /** Starts to download the mail that a message answers. The reader needs it to tell which words are new. */
  fetchAnswered(answer: MessageBody): void {
    const { db, events, accountId } = this.context;
    const answered = db.findAnswered(answer);
    if (!answered || answered.bodyCached || answered.size > ANSWERED_BYTES_MAX) return;
    this.fetch(answered.id, { skipsListRefresh: true }).then(
      () => events.onMessagesChanged?.(accountId, answered.folderId),
      (error) => console.warn("[sync] an answered message could not be read:", error),
    );
  }

  /** A large message arrives in pieces, and may be moved to another folder before the last one. */
  private async fetchWhereItIs(id: string): Promise<FetchedBody | null> {
    const { db } = this.context;
    for (let triesLeft = PLACES_MAX; ; triesLeft--) {
      const message = db.getMessage(id);
      const folder = message && db.getFolder(message.folderId);
      if (!folder) return null;
      try {
        return await this.fetchWithRetry(folder, message);
      } catch (error) {
        const now = db.getMessage(id);
        const isMoved = now?.folderId !== message.folderId || now.remoteId !== message.remoteId;
        if (this.context.isStopped || !isMoved || triesLeft === 1) throw error;
      }
    }
  }

  private async fetchWithRetry(folder: Folder, message: MessageSummary): Promise<FetchedBody> {
    await this.context.provider.connect();
    try {
      return await this.fetchByUidOrTraits(folder, message);
    } catch (error) {
      if (this.context.isStopped || !isConnectionError(error)) throw error;
    }
    // After a network change, this may be the first sign that the old connection is dead.
    return this.fetchByUidOrTraits(folder, message);
  }

  /** Fetches by UID, or by the message's traits if the UID is unknown or now belongs to another message. */
  private async fetchByUidOrTraits(folder: Folder, message: MessageSummary): Promise<FetchedBody> {
    const { provider } = this.context;
    const { remoteId } = message;
    const unmoved = isUid(remoteId) ? null : await this.fetchBeforeMove(message);
    if (unmoved) return unmoved;
    let missing: unknown = new Error("The server has not moved this message yet");
    if (isUid(remoteId)) {
      try {
        return await provider.fetchBody(folder, remoteId);
      } catch (error) {
        if (!(error instanceof MailboxRenumberedError)) throw error;
        missing = error;
      }
    }
    const folderOfAnyGeneration = { ...folder, uidValidity: null };
    const place = (await provider.findMail(folderOfAnyGeneration, message)).at(-1);
    if (!place) throw missing;
    return provider.fetchBody(folderOfAnyGeneration, place.remoteId);
  }

  /** Fetches a message from the folder that it is leaving, unless the server has already moved it. */
  private async fetchBeforeMove({ id }: MessageSummary): Promise<FetchedBody | null> {
    const { db, provider, accountId } = this.context;
    for (const { payload } of db.listOutbox(accountId)) {
      if (payload?.kind !== "move") continue;
      const uid = payload.remoteIds[payload.ids.indexOf(id)];
      const source = db.getFolder(payload.fromFolderId);
      if (!uid || !isUid(uid) || !source) continue;
      try {
        const uidValidity = payload.uidValidity ?? source.uidValidity;
        return await provider.fetchBody({ ...source, uidValidity }, uid);
      } catch (error) {
        if (isConnectionError(error)) throw error;
      }
    }
    return null;
  }

  /** The content of a signed or encrypted message replaces its wrapper. Each body carries the verdict on its own bytes. */
  private async unwrap(
    downloaded: FetchedBody,
    { id, from, date }: MessageSummary,
    { role }: Folder,
  ): Promise<Content> {
    const { options } = this.context;
    const fromEmail = from?.email ?? null;
    const mayBeForged = role === "spam" || findFailedAuthCheck(downloaded.body.auth) !== null;
    const unwrapped = await options.secureMail
      ?.unwrap(downloaded.raw, { fromEmail, mayBeForged })
      .catch((error) => console.warn("[sync] secure mail could not be read:", error));
    const asReceived = (security: SecurityOutcome | null) => ({
      ...downloaded,
      body: { ...downloaded.body, security },
    });
    if (!unwrapped) return asReceived(null);
    const { security } = unwrapped;
    // A sender can write any date, so the earliest one counts.
    if (security.decrypted) security.arrivedAt = [date, downloaded.arrivedAt ?? date, nowIso()].sort()[0]!;
    try {
      const inner = await this.context.readMail(unwrapped.raw, id);
      if (security.mayBeAltered) return onlyText(asReceived(security), inner);
      return {
        body: { ...toMessageBody(inner, id), security },
        searchTexts: inner,
        attachments: inner.attachments,
        inReplyTo: inner.inReplyTo ?? downloaded.inReplyTo,
        references: inner.references.length > 0 ? inner.references : downloaded.references,
      };
    } catch {
      // The unwrapped content can't be parsed. The message is shown as it came, and never as verified.
      return asReceived(wrapperVerdict(security));
    }
  }

  /** An attachment without a file is downloaded again when it is opened. */
  private async storeAttachment(
    messageId: string,
    id: string,
    filename: string,
    bytes: Uint8Array,
  ): Promise<void> {
    try {
      const path = await this.context.options.saveAttachment(messageId, id, filename, bytes);
      this.context.db.setAttachmentLocalPath(id, path);
    } catch (error) {
      console.warn("[sync] an attachment could not be kept:", error);
    }
  }

  private recordCorrespondents(message: MessageSummary, { role }: Folder): void {
    const { book } = this.context.db;
    if (role === "sent") {
      // Recipients of mail in Sent count as people that the user writes to.
      for (const person of [...message.to, ...message.cc]) book.noteSentFolder(person, message.date);
    } else if (message.from) {
      const isImpostor = message.risk?.reasons.some(({ code }) => code === "name-spoof");
      book.noteReceived(message.from, { replied: message.flags.answered, isImpostor });
    }
  }
}
