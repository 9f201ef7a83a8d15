import { statSync } from "node:fs";
import { draftIdFromMessageId, draftMessageId, draftMessageIds, isDraftCopy } from "../../common/draftCopies";
import { type DraftPictures, withPictures } from "../../common/heldPictures";
import { estimateMessageSize, MB, rawFromBase64 } from "../../common/messageSize";
import type { Draft, DraftAttachment } from "../../common/records/drafts";
import type { MessageSummary } from "../../common/records/messages";
import { nowIso } from "../../core/ids";
import { buildRaw } from "../../core/mime/build";
import { nextTurn } from "../../core/turns";
import { isUid } from "../../providers/imap/uids";
import { messagesOf } from "./affectedMail";
import { deleteForever } from "./changeMail";
import type { EngineContext } from "./context";
import { defaultSecure, senderName, sendingIdentity, trackingDefaults } from "./identities";

const PUSH_EVERY_MS = 30_000;
/** A larger draft stays on this computer alone. */
const LARGEST_SERVER_COPY = 64 * MB;

interface SaveOptions {
  /** Makes the server's copy at once. */
  push?: boolean;
  /** Those that the text names instead of holding them. */
  pictures?: DraftPictures;
}

/**
 * The mail being written. Every save is stored here at once; a copy follows to the account's Drafts folder now and
 * then, so that it can be finished on another device.
 */
export class Drafts {
  private readonly pushedAt = new Map<string, number>();
  /** Deleted since the start: a late save must not bring them back. */
  private readonly discarded = new Set<string>();
  /** On their way out: a composer that is still open must not bring them back either, or they would go twice. */
  private readonly leaving = new Set<string>();

  constructor(private readonly context: EngineContext) {}

  /** The draft with its pictures. */
  async get(id: string): Promise<Draft | null> {
    const { store } = this.context;
    const draft = store.getDraftText(id);
    return draft && withPictures(this.remapped(draft), await store.readDraftPictures(id));
  }

  async save(draft: Draft, { push = false, pictures }: SaveOptions = {}): Promise<Draft> {
    if (this.discarded.has(draft.id) || this.isLeaving(draft.id)) return { ...draft, updatedAt: nowIso() };
    const isNew = !this.context.store.getDraftPlace(draft.id);
    const saved = this.put(draft);
    if (!saved.remoteDraftId && (push || isNew)) this.listChanged(saved.accountId);

    const due = push || Date.now() - (this.pushedAt.get(draft.id) ?? 0) > PUSH_EVERY_MS;
    if (due && hasContent(saved)) await this.push(saved, pictures);
    return saved;
  }

  /** Stores a draft as it stands. One to be encrypted has no copy that others could read. */
  put(draft: Draft): Draft {
    const { store } = this.context;
    // The worker notes where the server's copy lies, mostly after the composer has read the draft.
    const { remoteDraftId = null } = store.getDraftPlace(draft.id) ?? draft;
    const stored: Draft = { ...draft, remoteDraftId, updatedAt: nowIso() };
    if (draft.secure?.encrypt) {
      this.withdrawCopies(stored);
      stored.remoteDraftId = null;
    }
    store.saveDraft(stored);
    return stored;
  }

  /** Queues a copy for the server. The draft is safe without it, so a failure is only noted. */
  async push(unmapped: Draft, pictures?: DraftPictures): Promise<void> {
    const { store } = this.context;
    const draft = this.remapped(unmapped);
    const { id, accountId } = draft;
    this.pushedAt.set(id, Date.now());
    const account = store.getAccount(accountId);
    const wanted = !draft.secure?.encrypt && measureDraft(draft, pictures) <= LARGEST_SERVER_COPY;
    if (!account || !wanted || !store.findFolderByRole(accountId, "drafts")) return;
    try {
      await nextTurn();
      const raw = await buildRaw(draft, {
        messageId: draftMessageId(id),
        fromName: senderName(account, draft.identityEmail),
        requestMdn: false,
        pictures,
        keepBcc: false,
      });
      const kept = await store.keepMessage(raw);
      const place = store.getDraftPlace(id);
      if (place?.accountId !== accountId || this.isLeaving(id)) return store.dropMessage(kept);
      store.transaction(() => {
        store.cancelDraftPushes(accountId, id);
        const previousRemoteDraftId = place.remoteDraftId;
        const copy = { kind: "saveDraft" as const, draftId: id, previousRemoteDraftId };
        store.enqueue(accountId, "saveDraft", copy, kept);
      });
      this.context.kick(accountId);
    } catch (error) {
      console.warn("[main] draft copy not made:", error);
    }
  }

  changeFrom(draft: Draft, accountId: string, identityEmail: string): Draft {
    const { store } = this.context;
    const account = store.getAccount(accountId);
    if (!account) throw new Error("Account not found");
    const address = sendingIdentity(account, identityEmail)?.email ?? account.email;
    const changed: Draft = {
      ...draft,
      identityEmail: address,
      secure: defaultSecure(account, address),
      updatedAt: nowIso(),
    };
    const stored = store.getDraftPlace(draft.id);
    const from = stored ?? draft;
    if (from.accountId !== accountId) {
      this.withdrawCopies({ id: draft.id, accountId: from.accountId, remoteDraftId: from.remoteDraftId });
      this.pushedAt.delete(draft.id);
      changed.accountId = accountId;
      changed.remoteDraftId = null;
      changed.tracking = trackingDefaults(account);
    }
    if (stored && !this.isLeaving(draft.id)) store.saveDraft(changed);
    return changed;
  }

  delete(id: string): void {
    const { store } = this.context;
    this.discarded.add(id);
    const draft = store.getDraftPlace(id);
    if (!draft) return;
    store.deleteDraft(id);
    this.withdrawCopies(draft);
    const inAllMail = this.copiesOf(draft).filter(
      ({ folderId }) => store.getFolder(folderId)?.role === "all",
    );
    store.deleteMessages(inAllMail.map(({ id }) => id));
    for (const { folderId } of inAllMail) this.context.folderChanged(draft.accountId, folderId);
    this.listChanged(draft.accountId);
  }

  /** Brings back a draft that was deleted from the list. */
  restore(draft: Draft): void {
    this.discarded.delete(draft.id);
    this.context.store.saveDraft({ ...draft, remoteDraftId: null });
    this.listChanged(draft.accountId);
  }

  discardMessage(messageId: string): void {
    const { store } = this.context;
    const message = store.getMessage(messageId);
    if (!message) return;
    const draftId = draftIdFromMessageId(message.messageId);
    if (draftId && store.getDraftPlace(draftId)) {
      this.delete(draftId);
    } else if (isUid(message.remoteId) && store.getFolder(message.folderId)?.role === "drafts") {
      this.withdraw(message.accountId, [message.remoteId]);
    } else {
      deleteForever(this.context, [messageId]);
    }
  }

  /** The copy of a draft is about to leave the Drafts folder: then the draft is done with here, too. */
  forgetTrashed(ids: readonly string[]): void {
    const { store } = this.context;
    for (const message of messagesOf(this.context, ids)) {
      const draftId = isDraftCopy(message) && draftIdFromMessageId(message.messageId);
      if (!draftId || store.getFolder(message.folderId)?.role !== "drafts") continue;
      if (!store.getDraftPlace(draftId)) continue;
      this.discarded.add(draftId);
      store.cancelDraftPushes(message.accountId, draftId);
      store.deleteDraft(draftId);
      this.pushedAt.delete(draftId);
    }
  }

  /** Whether the draft waits to be sent, is being built or lies in the outbox. */
  isLeaving(id: string): boolean {
    return (
      this.leaving.has(id) ||
      this.context.store
        .listOutbox()
        .some(({ payload }) => payload?.kind === "send" && payload.draftId === id)
    );
  }

  leave(id: string): void {
    this.leaving.add(id);
    this.pushedAt.delete(id);
  }

  /** The send was cancelled, refused or could not be made. */
  comeBack(id: string): void {
    this.leaving.delete(id);
    const place = this.context.store.getDraftPlace(id);
    if (place && !place.remoteDraftId) this.listChanged(place.accountId);
  }

  /** Takes a draft's copies out of the server's Drafts folder, and the queued ones out of the outbox. */
  withdrawCopies(draft: Pick<Draft, "id" | "accountId" | "remoteDraftId">): void {
    const { store } = this.context;
    store.cancelDraftPushes(draft.accountId, draft.id);
    const folder = store.findFolderByRole(draft.accountId, "drafts");
    const held = this.copiesOf(draft).filter(({ folderId }) => folderId === folder?.id);
    const uids = [draft.remoteDraftId ?? "", ...held.map(({ remoteId }) => remoteId)].filter(isUid);
    this.withdraw(draft.accountId, [...new Set(uids)]);
    // A copy that was moved here a moment ago has no UID yet; the worker finds it all the same.
    const moving = held.filter(({ remoteId }) => !isUid(remoteId)).map(({ id }) => id);
    deleteForever(this.context, moving);
  }

  private withdraw(accountId: string, uids: readonly string[]): void {
    const { store } = this.context;
    const queued = new Set(
      store
        .listOutbox(accountId)
        .map(({ payload }) => (payload?.kind === "deleteDraft" ? payload.remoteDraftId : "")),
    );
    for (const remoteDraftId of uids) {
      this.dropCopy(accountId, remoteDraftId);
      if (queued.has(remoteDraftId)) continue;
      store.enqueue(accountId, "deleteDraft", { kind: "deleteDraft", remoteDraftId });
    }
    if (uids.length > 0) this.context.kick(accountId);
  }

  /** Drops the local row of a server copy that is going. */
  private dropCopy(accountId: string, remoteDraftId: string): void {
    const { store } = this.context;
    const folder = store.findFolderByRole(accountId, "drafts");
    const copy = folder && store.findByRemoteId(folder.id, remoteDraftId);
    if (!copy) return;
    store.deleteMessages([copy]);
    this.context.folderChanged(accountId, folder.id);
  }

  private copiesOf({ id, accountId }: Pick<Draft, "id" | "accountId">): MessageSummary[] {
    return draftMessageIds(id).flatMap((messageId) =>
      this.context.store.listByMessageId(accountId, messageId),
    );
  }

  private listChanged(accountId: string): void {
    const folder = this.context.store.findFolderByRole(accountId, "drafts");
    if (folder) this.context.emit("messages:changed", { accountId, folderId: folder.id });
  }

  /** Reads attachments that were stored under the former product's folders from where they lie now. */
  remapped(draft: Draft): Draft {
    const { remapPath } = this.context.deps;
    if (!remapPath || !draft.attachments.some(({ path }) => path)) return draft;
    const attachments = draft.attachments.map((file) =>
      file.path ? { ...file, path: remapPath(file.path) } : file,
    );
    return { ...draft, attachments };
  }
}

function hasContent({ to, subject, text, html, attachments }: Draft): boolean {
  return (
    to.length > 0 ||
    subject.trim() !== "" ||
    text.trim() !== "" ||
    attachments.length > 0 ||
    /<img\b/i.test(html)
  );
}

/** How large the message becomes, in bytes. */
function measureDraft({ html, text, attachments }: Draft, pictures: DraftPictures = new Map()): number {
  const { total } = estimateMessageSize({ html, text, attachments: attachments.map(attachmentBytes) });
  return [...pictures.values()].reduce((sum, dataUrl) => sum + dataUrl.length, total);
}

function attachmentBytes({ base64, path }: DraftAttachment): number | null {
  if (base64 || !path) return rawFromBase64(base64 ?? "");
  try {
    return statSync(path).size;
  } catch {
    return null;
  }
}
