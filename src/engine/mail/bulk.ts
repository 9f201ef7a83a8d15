import type { Handlers } from "../../bridge/contract";
import { CodedError } from "../../common/codedError";
import { keepNewest } from "../../common/keepNewest";
import type { Folder } from "../../common/records/accounts";
import type { BulkCount, BulkOp, BulkScope } from "../../common/records/bulk";
import { reachesServer } from "../../core/bulk/bulkOps";
import { newId } from "../../core/ids";
import { type EngineContext, type EngineService, inBackground } from "../context";
import type { Feature } from "../feature";
import type { LettersFeature } from "../letters/letters";
import type { LocalDrafts } from "../letters/localDrafts";
import { BulkJob, type BulkSelection, listSelected } from "./bulkJob";
import { countServerOnly, type ServerOnlyMail } from "./serverOnlyMail";
import { deleteSavedBulk, readSavedIds, type SavedBulk, saveBulk, unfinishedBulk } from "./unfinishedBulk";

const SELECTIONS_MAX = 5;

interface CountedMail extends BulkSelection {
  scope: BulkScope;
  /**
   * Without the mail in folders that their servers didn't list: older mail would stay there, although the list is empty.
   */
  deletableIds: string[];
}

const countAll = (mail: readonly ServerOnlyMail[]) => mail.reduce((sum, { count }) => sum + count, 0);

/** "Select all": counts the mail in a view, then applies one action to all of it, including server-only mail. */
export class Bulk implements EngineService {
  /** The latest counts, by token. Each can be used for one job. */
  private readonly selections = new Map<string, CountedMail>();
  private isRunning = false;
  private isStopped = false;

  constructor(
    private readonly context: EngineContext,
    private readonly localDrafts: LocalDrafts,
  ) {}

  /** Resumes a job that was interrupted when the program quit. */
  start(): void {
    this.isStopped = false;
    const saved = unfinishedBulk(this.context.store);
    if (saved) this.runAlone(() => this.resume(saved));
  }

  stop(): void {
    this.isStopped = true;
  }

  requests(): Handlers["bulk"] {
    return { count: (scope) => this.count(scope), run: (token, op) => this.run(token, op) };
  }

  private async count(scope: BulkScope): Promise<BulkCount> {
    const ids = await this.idsIn(scope);
    const folders = this.wholeFolders(scope);
    // Asks the servers. If one takes too long, only the folder's stored mail counts.
    const counts = await Promise.all(folders.map((folder) => countServerOnly(this.context, folder)));
    const onServer = counts.filter((count) => count !== null);
    const unlisted = folders.filter((_, at) => !counts[at]);
    const mailThere = unlisted.map(({ id }) => this.idsIn({ kind: "folder", folderId: id }));
    const unlistedIds = new Set((await Promise.all(mailThere)).flat());
    const deletableIds = ids.filter((id) => !unlistedIds.has(id));
    const token = newId();
    const idsNow = () => this.idsIn(scope);
    this.selections.set(token, { scope, ids, deletableIds, idsNow, onServer });
    keepNewest(this.selections, SELECTIONS_MAX);
    const serverOnly = countAll(onServer);
    const local = ids.length;
    const deletable = deletableIds.length + serverOnly;
    return { token, total: local + serverOnly, local, serverOnly, deletable };
  }

  private run(token: string, op: BulkOp): { jobId: string; total: number } {
    const selection = this.selections.get(token);
    if (!selection)
      throw new CodedError("bulk-outdated", "bulk: the selection is out of date — select again");
    if (this.isRunning) throw new CodedError("bulk-running", "bulk: another bulk action is still running");
    const { scope } = selection;
    const onServer = reachesServer(op) ? selection.onServer : [];
    const ids = op.kind === "deleteForever" ? selection.deletableIds : selection.ids;
    const total = ids.length + countAll(onServer);
    const failed = selection.ids.length - ids.length;
    const job = new BulkJob(this.context, this.localDrafts, { ...selection, ids }, op, total, failed);
    this.runAlone(async () => {
      const plan = { scope, op, onServer };
      await saveBulk(this.context.store, plan, ids).catch((error) => console.warn("[main] bulk", error));
      await job.run().finally(() => this.selections.delete(token));
    });
    return { jobId: job.id, total };
  }

  private async resume(saved: SavedBulk): Promise<void> {
    const { scope, op } = saved;
    const counted = await readSavedIds(this.context.store, saved);
    const onServer = await Promise.all(saved.onServer.map((mail) => this.recountServerMail(mail)));
    const selected = { ids: counted, idsNow: () => this.idsIn(scope), onServer };
    const ids = await listSelected(this.context, selected);
    const total = ids.length + countAll(onServer);
    if (total > 0) await new BulkJob(this.context, this.localDrafts, selected, op, total).run();
  }

  private async recountServerMail(mail: ServerOnlyMail): Promise<ServerOnlyMail> {
    const folder = this.context.store.getFolder(mail.folderId);
    if (!folder) return { ...mail, count: 0 };
    const left = await countServerOnly(this.context, folder);
    return left ? { ...mail, count: Math.min(mail.count, left.count) } : mail;
  }

  /** Blocks other jobs until `work` ends, then deletes the record that would resume it at the next start. */
  private runAlone(work: () => Promise<void>): void {
    this.isRunning = true;
    inBackground(async () => {
      try {
        await work();
      } finally {
        // On a full disk the record stays, but the next job must not have to wait for a restart.
        if (!this.isStopped)
          await deleteSavedBulk(this.context.store).catch((error) => console.warn("[main] bulk", error));
        this.isRunning = false;
      }
    });
  }

  private async idsIn(scope: BulkScope): Promise<string[]> {
    const { store } = this.context;
    if (scope.kind === "search") return store.searchIds(scope.query);
    const { kind: _, ...query } = scope;
    const drafts = this.localDrafts.mergeIntoPage(query, []).map(({ id }) => id);
    return [...drafts, ...(await store.listMessageIds(query))];
  }

  /** Folders that are selected in full, so their mail counts even if it was never downloaded. */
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

export function bulkFeature(context: EngineContext, { localDrafts }: LettersFeature) {
  const bulk = new Bulk(context, localDrafts);
  return { services: [bulk], requests: { bulk: bulk.requests() } } satisfies Feature;
}
