import type { Folder } from "../../../common/records/accounts";
import { type FolderState, isComparisonDue, isUnchanged } from "../cursor";
import type { WorkerContext } from "./workerContext";

/** Decides from the server's list of folders which of them need a sync. */
export class FolderStates {
  /** As last listed, until the folder is synchronised. */
  private readonly listed = new Map<string, FolderState>();

  constructor(private readonly context: WorkerContext) {}

  record(folderId: string, state: FolderState | undefined): void {
    if (state) this.listed.set(folderId, state);
    else this.listed.delete(folderId);
  }

  /** Whether the folder has changed since its last sync, or local work waits for the next one. */
  async needsSync(folder: Folder): Promise<boolean> {
    const { db, accountId } = this.context;
    const state = this.listed.get(folder.id);
    if (!state) return true;
    if (isComparisonDue(folder) || !isUnchanged(folder, state)) return true;
    if (folder.role === "inbox" && db.listUnannouncedMail(accountId).length > 0) return true;
    return (await db.listWithoutUid(folder.id)).length > 0;
  }

  get(folderId: string): FolderState | undefined {
    return this.listed.get(folderId);
  }

  clear(folderId: string): void {
    this.listed.delete(folderId);
  }
}
