import type { Folder } from "../../common/records/accounts";
import type { BulkOp } from "../../common/records/bulk";
import type { MessageSummary } from "../../common/records/messages";
import { isVirtualFolder, VIRTUAL_FOLDER_ROLES } from "../../core/mail/virtualFolders";
import type { EngineContext } from "../context";
import { destinationOf, isMove } from "./changeMail";

/**
 * Keeps a move from taking one mail twice, from its folder and from a view such as "All Mail". The server has only one
 * to move, and Undo must return it to its folder.
 */
export class VirtualFolderCopies {
  private readonly views: ReadonlyMap<string, Folder>;
  private readonly chosen: ReadonlySet<string>;
  private readonly foldersToSync = new Set<Folder>();

  /** `chosen` is all the mail of the action, which may be carried out in several parts. */
  constructor(
    private readonly context: EngineContext,
    private readonly op: BulkOp,
    chosen: readonly string[],
  ) {
    const { store } = context;
    const views = store.listAccounts().flatMap(({ id }) => store.listFolders(id).filter(isVirtualFolder));
    this.views = new Map(views.map((view) => [view.id, view]));
    this.chosen = new Set(views.length > 0 ? chosen : []);
  }

  /**
   * Leaves out the copies in views that a move must not take, after giving their labels to the originals. Other actions
   * keep all ids.
   */
  skipDuplicates(ids: readonly string[]): readonly string[] {
    const { context, op } = this;
    if (this.views.size === 0 || !isMove(op)) return ids;
    const skippedIds = new Set<string>();
    for (const message of context.store.getMessages(ids)) {
      const view = this.views.get(message.folderId);
      const original = view && this.originalOf(message, view, destinationOf(context, op, view.accountId));
      if (!original) continue;
      // The copy may be about to leave its view, and its labels would go with it.
      if (message.labels.length > 0) context.store.labels.apply([original.id], message.labels);
      skippedIds.add(message.id);
      this.foldersToSync.add(view);
    }
    return ids.filter((id) => !skippedIds.has(id));
  }

  /** The same mail in a real folder or a more complete view, if it is chosen too or in the destination already. */
  private originalOf(message: MessageSummary, view: Folder, destination: Folder | null) {
    const rank = VIRTUAL_FOLDER_ROLES.indexOf(view.role);
    return this.context.store
      .listDuplicates(message)
      .find(
        ({ id, folderId, role }) =>
          VIRTUAL_FOLDER_ROLES.indexOf(role) < rank && (folderId === destination?.id || this.chosen.has(id)),
      );
  }

  /** After the move: only the server knows whether its views still show the copies that were left out. */
  syncVirtualFolders(): void {
    for (const { accountId, id } of this.foldersToSync)
      void this.context.workers.get(accountId)?.syncFolderById(id);
  }
}
