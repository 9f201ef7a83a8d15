import type { Folder } from "../../../common/records/accounts";
import type { MessageFlags, MessageSummary } from "../../../common/records/messages";
import type { DeletePayload, LookupKeys, MovePayload, OutboxPayload } from "../../../common/records/outbox";
import type { MailDb } from "../../../core/mailDb";
import { type MailTraits, traitsKey } from "../../mailTraits";
import { isUid } from "../uids";

/**
 * Local changes that the server doesn't have yet. Until it does, its state of that mail is out of date, and
 * the local state wins.
 */
export class PendingChanges {
  private readonly payloads: OutboxPayload[];
  private movingIds?: Set<string>;
  private movedOutByRemoteIdCache?: Map<string, string>;
  private movedOutTraits?: Set<string>;
  private firstCopy?: number;
  private changedFlags?: Map<string, Partial<MessageFlags>>;

  constructor(
    private readonly db: MailDb,
    private readonly folder: Folder,
  ) {
    this.payloads = db
      .listOutbox(folder.accountId)
      .map(({ payload }) => payload)
      .filter((payload) => payload !== null);
  }

  // The queue can hold a whole mailbox, so each list is only made on first use.

  /** Ids of messages on their way into another folder. */
  get idsBeingMoved(): ReadonlySet<string> {
    this.movingIds ??= new Set(this.moves.flatMap(({ ids }) => ids));
    return this.movingIds;
  }

  private get moves(): MovePayload[] {
    return this.payloads.filter((payload) => payload.kind === "move");
  }

  private get movesOut(): MovePayload[] {
    return this.moves.filter(({ fromFolderId }) => fromFolderId === this.folder.id);
  }

  /** Mail that was already moved out of the folder or deleted forever locally: its local ids by its server ids. */
  private get movedOutByRemoteId(): ReadonlyMap<string, string> {
    if (this.movedOutByRemoteIdCache) return this.movedOutByRemoteIdCache;
    this.movedOutByRemoteIdCache = new Map();
    const deletes = this.payloads.filter(
      (payload) => payload.kind === "delete" && payload.folderId === this.folder.id,
    ) as DeletePayload[];
    const gone = [...this.movesOut, ...deletes].filter((change) => !isOutdated(change, this.folder));
    for (const { ids, remoteIds } of gone) {
      for (const [at, remoteId] of remoteIds.entries())
        this.movedOutByRemoteIdCache.set(remoteId, ids[at] ?? "");
    }
    return this.movedOutByRemoteIdCache;
  }

  /** The same for mail whose UID there is unknown. */
  private get movedOutWithoutUid(): MailTraits[] {
    const ids = this.movesOut.flatMap((move) =>
      move.ids.filter((_, at) => isOutdated(move, this.folder) || !isUid(move.remoteIds[at] ?? "")),
    );
    return ids.length === 0 ? [] : this.db.getMessages(ids);
  }

  private get flags(): ReadonlyMap<string, Partial<MessageFlags>> {
    if (this.changedFlags) return this.changedFlags;
    const flags = new Map<string, Partial<MessageFlags>>();
    for (const payload of this.payloads) {
      if (payload.kind !== "setFlags" && payload.kind !== "delete") continue;
      const patch = payload.kind === "delete" ? { deleted: true } : payload.patch;
      for (const id of payload.ids) flags.set(id, { ...flags.get(id), ...patch });
    }
    this.changedFlags = flags;
    return flags;
  }

  get movedOutUids(): string[] {
    return [...this.movedOutByRemoteId.keys()].filter(isUid);
  }

  isMovedOut(remoteId: string): boolean {
    return this.movedOutByRemoteId.has(remoteId);
  }

  /** The id of the row that has this UID in the folder, even if it has been moved out locally. */
  rowIdWithUid(uid: string): string | null {
    return this.db.findIdByRemoteId(this.folder.id, uid) ?? this.movedOutByRemoteId.get(uid) ?? null;
  }

  matchesMovedOutMail(mail: MailTraits & Pick<MessageSummary, "remoteId">): boolean {
    this.movedOutTraits ??= new Set(this.movedOutWithoutUid.map(traitsKey));
    return this.isMovedOut(mail.remoteId) || this.movedOutTraits.has(traitsKey(mail));
  }

  /** On servers that move by copying: whether the UID may be a copy left by an interrupted move to this folder. */
  mayBeMovedIn(uid: number): boolean {
    this.firstCopy ??= Math.min(
      ...this.moves.flatMap(({ toFolderId, copiesFrom, copiesUnder }) =>
        toFolderId === this.folder.id && copiesUnder === this.folder.uidValidity ? (copiesFrom ?? []) : [],
      ),
    );
    return uid >= this.firstCopy;
  }

  isBeingDeleted(messageId: string): boolean {
    return this.flags.get(messageId)?.deleted === true;
  }

  /** The server's flags with the pending local changes applied. */
  withLocalFlags<F extends Partial<MessageFlags>>(messageId: string, flags: F): F {
    return { ...flags, ...this.flags.get(messageId) };
  }
}

/** The row's UIDs date from before the server renumbered the folder, and may now belong to other mail. */
const isOutdated = ({ uidValidity }: LookupKeys, folder: Folder): boolean =>
  Boolean(uidValidity && folder.uidValidity && uidValidity !== folder.uidValidity);
