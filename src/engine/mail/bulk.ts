import { CodedError } from "../../common/codedError";
import { keepNewest } from "../../common/keepNewest";
import type { BulkCount, BulkOp, BulkScope } from "../../common/records/bulk";
import { reachesServer } from "../../core/bulk/bulkOps";
import { newId } from "../../core/ids";
import { type EngineContext, inBackground } from "../context";
import type { Feature } from "../feature";
import type { LettersFeature } from "../letters/letters";
import { foldersIn } from "./affectedMail";
import { BulkJob, type BulkSelection } from "./bulkJob";
import { countServerOnly, type ServerOnlyMail } from "./serverOnlyMail";

const SELECTIONS_MAX = 5;

interface CountedMail extends BulkSelection {
  /**
   * Without the mail in folders that their servers didn't list: older mail would stay there, although the list is empty.
   */
  deletableIds: string[];
}

const countAll = (mail: readonly ServerOnlyMail[]) => mail.reduce((sum, { count }) => sum + count, 0);

/** "Select all": counts the mail in a view, then applies one action to all of it, including server-only mail. */
export function bulkFeature(context: EngineContext, { localDrafts }: LettersFeature) {
  const { store } = context;
  /** The latest counts, by token. Each can be used for one job. */
  const selections = new Map<string, CountedMail>();
  let isRunning = false;

  async function idsIn(scope: BulkScope): Promise<string[]> {
    if (scope.kind === "search") return store.searchIds(scope.query);
    const { kind: _, ...query } = scope;
    const drafts = localDrafts.mergeIntoPage(query, []).map(({ id }) => id);
    return [...drafts, ...(await store.listMessageIds(query))];
  }

  async function count(scope: BulkScope): Promise<BulkCount> {
    const ids = await idsIn(scope);
    // Folders that are selected in full, so their mail counts even if it was never downloaded.
    const isWhole = (scope.kind === "folder" || scope.kind === "role") && !scope.categories?.length;
    const folders = isWhole ? foldersIn(context, scope) : [];
    // Asks the servers. If one takes too long, only the folder's stored mail counts.
    const counts = await Promise.all(folders.map((folder) => countServerOnly(context, folder)));
    const onServer = counts.filter((found) => found !== null);
    const unlisted = folders.filter((_, at) => !counts[at]);
    const mailThere = unlisted.map(({ id }) => idsIn({ kind: "folder", folderId: id }));
    const unlistedIds = new Set((await Promise.all(mailThere)).flat());
    const deletableIds = ids.filter((id) => !unlistedIds.has(id));
    const token = newId();
    selections.set(token, { ids, deletableIds, idsNow: () => idsIn(scope), onServer });
    keepNewest(selections, SELECTIONS_MAX);
    const serverOnly = countAll(onServer);
    const local = ids.length;
    const deletable = deletableIds.length + serverOnly;
    return { token, total: local + serverOnly, local, serverOnly, deletable };
  }

  function run(token: string, op: BulkOp): { jobId: string; total: number } {
    const selection = selections.get(token);
    if (!selection)
      throw new CodedError("bulk-outdated", "bulk: the selection is out of date — select again");
    if (isRunning) throw new CodedError("bulk-running", "bulk: another bulk action is still running");
    const onServer = reachesServer(op) ? selection.onServer : [];
    const ids = op.kind === "deleteForever" ? selection.deletableIds : selection.ids;
    const total = ids.length + countAll(onServer);
    const failed = selection.ids.length - ids.length;
    const job = new BulkJob(context, localDrafts, { ...selection, ids }, op, total, failed);
    isRunning = true;
    inBackground(() =>
      job.run().finally(() => {
        selections.delete(token);
        isRunning = false;
      }),
    );
    return { jobId: job.id, total };
  }

  return { requests: { bulk: { count, run } } } satisfies Feature;
}
