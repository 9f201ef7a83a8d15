import type { MessageFlags } from "../../../common/records/messages";
import type { UidFilter, UidListing } from "../../../common/records/sync";
import type { FolderUpdates } from "./folderUpdates";
import type { WorkerContext } from "./workerContext";

/** Acts on mail that only the server holds, for actions on more mail than is here. */
export class RemoteMail {
  constructor(
    private readonly context: WorkerContext,
    private readonly updates: FolderUpdates,
  ) {}

  async list(folderId: string, filter?: UidFilter): Promise<UidListing | null> {
    const { db, provider } = this.context;
    const folder = db.getFolder(folderId);
    if (!folder || !provider.listUids) return null;
    await provider.connect();
    return provider.listUids(folder, filter);
  }

  /** Answers old UID → new UID, as far as the server names them. */
  async move(folderId: string, uids: readonly number[], destFolderId: string): Promise<Map<string, string>> {
    const { db, provider } = this.context;
    const folder = db.getFolder(folderId);
    const destination = db.getFolder(destFolderId);
    if (!folder || !destination || uids.length === 0) return new Map();
    await provider.connect();
    const moved = await provider.move(folder, uids.map(String), destination);
    const quiet = this.updates.quietUids.get(destination.id) ?? new Set();
    for (const uid of moved.values()) quiet.add(uid);
    this.updates.quietUids.set(destination.id, quiet);
    db.recountFolder(folder.id);
    db.recountFolder(destination.id);
    return moved;
  }

  async setFlags(folderId: string, uids: readonly number[], patch: Partial<MessageFlags>): Promise<void> {
    const { db, provider } = this.context;
    const folder = db.getFolder(folderId);
    if (!folder || uids.length === 0) return;
    await provider.connect();
    await provider.setFlags(folder, uids.map(String), patch);
  }

  /** Throws when the server kept any of them. */
  async delete(folderId: string, uids: readonly number[]): Promise<void> {
    const { db, provider } = this.context;
    const folder = db.getFolder(folderId);
    if (!folder || uids.length === 0) return;
    await provider.connect();
    await provider.delete(folder, uids.map(String));
    db.recountFolder(folder.id);
  }
}
