import { errorText } from "../../common/errors";
import type { Folder } from "../../common/records/accounts";
import { DAY_MS } from "../../common/time";
import { chunk } from "../../core/bulk/bulkOps";
import { nextTurn } from "../../core/turns";
import type { EngineContext } from "../../engine/context";
import { queueForServer, withoutMovedOut } from "../../engine/mail/serverOnlyMail";
import {
  AUTO_DELETE_DAYS,
  autoDeleteFolders,
  dayOf,
  type FirstSeen,
  purgeCandidates,
  trackFirstSeen,
} from "./oldMail";

const seenKey = (folderId: string) => `autoDeleteSeen:${folderId}`;

/** Deletes old mail from an account's Trash and Spam, on the server and locally, even if never downloaded. */
export class AutoDeleteRun {
  private readonly now = Date.now();

  constructor(
    private readonly context: EngineContext,
    private readonly accountId: string,
    private readonly log: (line: string) => void,
    /** Makes mail look as if it had been here longer, for tests. */
    private readonly ageDays = 0,
  ) {}

  async run(): Promise<void> {
    const { context, accountId } = this;
    if (context.store.countOutbox(accountId) > 0) {
      this.logLine("skipped, changes are still queued");
      return;
    }
    const { chosen, skipped } = autoDeleteFolders(await this.currentFolders());
    for (const { role, reason } of skipped) this.logLine(`${role} skipped, ${reason}`);
    for (const folder of chosen) {
      await this.clean(folder).catch((error) => this.logLine(`${folder.role} stopped: ${errorText(error)}`));
    }
  }

  /** The stored roles may be out of date, so the server's list decides. */
  private async currentFolders(): Promise<Folder[]> {
    const listed = await this.context.worker(this.accountId).listServerFolders();
    const roles = new Map(listed.map(({ remoteId, role }) => [remoteId, role]));
    return this.context.store
      .listFolders(this.accountId)
      .map((folder) => ({ ...folder, role: roles.get(folder.remoteId) ?? "custom" }));
  }

  private logLine(text: string): void {
    this.log(`auto-delete ${this.accountId}: ${text}`);
  }

  private async clean(folder: Folder): Promise<void> {
    const { now } = this;
    const worker = this.context.worker(this.accountId);
    const all = await worker.remoteUids(folder.id);
    if (!all) return this.logLine(`${folder.role} skipped, the server did not list it`);
    const seen = trackFirstSeen(this.firstSeen(folder), all.uids, all.uidValidity, dayOf(now));
    this.context.store.setKv(seenKey(folder.id), seen);

    const old = await worker.remoteUids(folder.id, { before: new Date(now - AUTO_DELETE_DAYS * DAY_MS) });
    if (!old || old.uidValidity !== all.uidValidity) {
      return this.logLine(`${folder.role} skipped, the folder changed while it was read`);
    }
    const candidates = purgeCandidates(seen, old.uids, dayOf(now));
    const source = { ...all, folderId: folder.id, accountId: this.accountId, isAutomatic: true };
    for (const part of chunk(candidates)) {
      // Mail that the user has just moved elsewhere may still be in this folder on the server.
      const uids = withoutMovedOut(this.context.store, folder, part);
      if (uids.length > 0) queueForServer(this.context, source, uids);
      await nextTurn();
    }
    this.context.announceFolderChange(this.accountId, folder.id);
    this.logLine(
      `${folder.role} ${all.uids.length} held, ${candidates.length} over ${AUTO_DELETE_DAYS} days are being deleted`,
    );
  }

  private firstSeen(folder: Folder): FirstSeen | null {
    const seen = this.context.store.getKv<FirstSeen | null>(seenKey(folder.id), null);
    const days = Object.entries(seen?.days ?? {}).map(([uid, day]) => [uid, day - this.ageDays]);
    return seen && { ...seen, days: Object.fromEntries(days) };
  }
}
