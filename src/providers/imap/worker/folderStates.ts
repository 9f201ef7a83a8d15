import type { Folder } from "../../../common/records/accounts";
import { type FolderState, isComparisonDue, isUnchanged } from "../cursor";
import type { WorkerContext } from "./workerContext";

/** Decides from the server's list of folders which of them need a sync. */
export class FolderStates {
  /** As last reported, until the folder is synchronised. */
  private readonly reported = new Map<string, FolderState>();

  constructor(private readonly context: WorkerContext) {}

  /**
   * Records the reported state. Returns false when the folder hasn't changed since its last sync and no local work
   * waits for the next one.
   */
  async recordState(folder: Folder, state: FolderState | undefined): Promise<boolean> {
    const { db, accountId } = this.context;
    if (!state) return true;
    this.reported.set(folder.id, state);
    if (isComparisonDue(folder) || !isUnchanged(folder, state)) return true;
    if (folder.role === "inbox" && db.listUnannouncedMail(accountId).length > 0) return true;
    return (await db.listWithoutUid(folder.id)).length > 0;
  }

  get(folderId: string): FolderState | undefined {
    return this.reported.get(folderId);
  }

  clear(folderId: string): void {
    this.reported.delete(folderId);
  }
}
