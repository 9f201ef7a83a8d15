import type { Handlers } from "../../bridge/contract";
import { CodedError } from "../../common/codedError";
import { keepNewest } from "../../common/keepNewest";
import type { Folder } from "../../common/records/accounts";
import type { BulkCount, BulkOp, BulkScope } from "../../common/records/bulk";
import { reachesServer } from "../../core/bulk/plan";
import { newId } from "../../core/ids";
import { type EngineContext, inBackground } from "../context";
import type { Letters } from "../letters/letters";
import type { LocalDrafts } from "../letters/localDrafts";
import type { Subject } from "../subject";
import { BulkJob, type Selection } from "./bulkJob";
import { countServerOnly, type ServerMail } from "./serverOnlyMail";

const SELECTIONS = 5;

/** "Select all": counts what a view holds, then does one thing to all of it, also to mail that is only on the server. */
export class Bulk {
  /** The latest counts, by token. Each can be used for one job. */
  private readonly selections = new Map<string, Selection>();
  private isRunning = false;

  constructor(
    private readonly context: EngineContext,
    private readonly localDrafts: LocalDrafts,
  ) {}

  requests(): Handlers["bulk"] {
    return { count: (scope) => this.count(scope), run: (token, op) => this.run(token, op) };
  }

  private async count(scope: BulkScope): Promise<BulkCount> {
    const ids = await this.idsIn(scope);
    const onServer: ServerMail[] = [];
    for (const folder of this.wholeFolders(scope)) {
      const counted = await countServerOnly(this.context, folder);
      if (counted) onServer.push(counted);
    }
    const serverOnly = onServer.reduce((sum, { count }) => sum + count, 0);
    const token = newId();
    const idsNow = () => this.idsIn(scope);
    this.selections.set(token, { ids, idsNow, onServer, total: ids.length + serverOnly });
    keepNewest(this.selections, SELECTIONS);
    return { token, total: ids.length + serverOnly, local: ids.length, serverOnly };
  }

  private run(token: string, op: BulkOp): { jobId: string; total: number } {
    const selection = this.selections.get(token);
    if (!selection)
      throw new CodedError("bulk-outdated", "bulk: the selection is out of date — select again");
    if (this.isRunning) throw new CodedError("bulk-running", "bulk: another bulk action is still running");
    const total = reachesServer(op) ? selection.total : selection.ids.length;
    const job = new BulkJob(this.context, this.localDrafts, selection, op, total);
    this.isRunning = true;
    inBackground(async () => {
      try {
        await job.run();
      } finally {
        this.selections.delete(token);
        this.isRunning = false;
      }
    });
    return { jobId: job.id, total };
  }

  private async idsIn(scope: BulkScope): Promise<string[]> {
    const { store } = this.context;
    if (scope.kind === "search") return store.searchIds(scope.query);
    const { kind: _, ...query } = scope;
    const drafts = this.localDrafts.merge(query, []).map(({ id }) => id);
    return [...drafts, ...(await store.listMessageIds(query))];
  }

  /** Folders of which everything is selected, so that what was never downloaded counts as well. */
  private wholeFolders(scope: BulkScope): Folder[] {
    const { store } = this.context;
    if (scope.kind === "label" || scope.kind === "search" || scope.categories?.length) return [];
    const folders =
      scope.kind === "folder"
        ? [store.getFolder(scope.folderId)]
        : store.listAccounts().map(({ id }) => store.findFolderByRole(id, scope.role));
    return folders.filter((folder) => folder !== null);
  }
}

export function bulkSubject(context: EngineContext, { localDrafts }: Letters) {
  const bulk = new Bulk(context, localDrafts);
  return { requests: { bulk: bulk.requests() } } satisfies Subject;
}
