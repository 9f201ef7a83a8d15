import type { Folder } from "../../common/records/accounts";
import { isView, VIEW_ROLES } from "../../core/mail/views";
import type { EngineContext } from "../context";

/**
 * Keeps a move from taking one mail twice, from its folder and from a view such as "All Mail". The server has only one
 * to move, and Undo must return it to its folder.
 */
export class ViewCopies {
  private readonly views: ReadonlyMap<string, Folder>;
  private readonly chosen: ReadonlySet<string>;
  private readonly outdated = new Set<Folder>();

  /** `chosen` is everything that the move is about, which may be moved in several parts. */
  constructor(
    private readonly context: EngineContext,
    chosen: readonly string[],
  ) {
    const { store } = context;
    const views = store.listAccounts().flatMap(({ id }) => store.listFolders(id).filter(isView));
    this.views = new Map(views.map((view) => [view.id, view]));
    this.chosen = new Set(views.length > 0 ? chosen : []);
  }

  /** Drops each copy in a view whose mail is also chosen in a real folder, or in a more complete view. */
  leaveOut(ids: readonly string[]): readonly string[] {
    if (this.chosen.size < 2) return ids;
    const { store } = this.context;
    const spare = new Set<string>();
    for (const message of store.getMessages(ids)) {
      const view = this.views.get(message.folderId);
      if (!view) continue;
      const rank = VIEW_ROLES.indexOf(view.role);
      const others = store.listCopies(message).filter(({ id }) => this.chosen.has(id));
      if (!others.some(({ role }) => VIEW_ROLES.indexOf(role) < rank)) continue;
      spare.add(message.id);
      this.outdated.add(view);
    }
    return ids.filter((id) => !spare.has(id));
  }

  /** After the move: only the server knows whether its views still show the copies that were left out. */
  syncViews(): void {
    for (const { accountId, id } of this.outdated)
      void this.context.workers.get(accountId)?.syncFolderById(id);
  }
}
