import type { Folder } from "../../../common/records/accounts";
import type { MessageFlags } from "../../../common/records/messages";
import type { MailMarks } from "../../../common/records/outbox";
import type { MailDb } from "../../../core/store/mailDb";
import { isUid } from "../uids";

/**
 * What the server has not been told yet. Until then its word on that mail is out of date: the
 * change made here counts.
 */
export class PendingChanges {
  /** Ids of messages on their way into another folder. */
  readonly moving = new Set<string>();
  private readonly leaving = new Set<string>();
  private readonly flags = new Map<string, Partial<MessageFlags>>();

  constructor(db: MailDb, folder: Folder) {
    for (const { payload } of db.listOutbox(folder.accountId)) {
      if (payload?.kind === "move") {
        for (const id of payload.ids) this.moving.add(id);
        if (payload.fromFolderId !== folder.id || isOutdated(payload, folder)) continue;
        for (const remoteId of payload.remoteIds) this.leaving.add(remoteId);
      } else if (payload?.kind === "setFlags") {
        for (const id of payload.ids) this.flags.set(id, { ...this.flags.get(id), ...payload.patch });
      } else if (payload?.kind === "delete") {
        for (const id of payload.ids) this.flags.set(id, { ...this.flags.get(id), deleted: true });
      }
    }
  }

  /** UIDs in the folder of mail that has left it here already. */
  get leavingUids(): string[] {
    return [...this.leaving].filter(isUid);
  }

  isLeaving(remoteId: string): boolean {
    return this.leaving.has(remoteId);
  }

  /** The server's flags with the changes made here since. */
  over<F extends Partial<MessageFlags>>(messageId: string, flags: F): F {
    return { ...flags, ...this.flags.get(messageId) };
  }
}

/** The row's UIDs stem from before the server renumbered the folder, and may be other mail now. */
const isOutdated = ({ uidValidity }: MailMarks, folder: Folder): boolean =>
  Boolean(uidValidity && folder.uidValidity && uidValidity !== folder.uidValidity);
