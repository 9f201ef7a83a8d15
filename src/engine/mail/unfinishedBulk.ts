import type { BulkOp, BulkScope } from "../../common/records/bulk";
import { chunk } from "../../core/bulk/bulkOps";
import type { MailDb } from "../../core/mailDb";
import { nextTurn } from "../../core/turns";
import type { ServerOnlyMail } from "./serverOnlyMail";

const JOB = "bulk:job";
const idsKey = (part: number) => `bulk:ids:${part}`;

/** An action on everything in a view. */
interface BulkPlan {
  scope: BulkScope;
  op: BulkOp;
  onServer: ServerOnlyMail[];
}

export type SavedBulk = BulkPlan & { parts: number };

/** Stores the job until it is done, so that it can resume if the program quits in the middle. */
export async function saveBulk(store: MailDb, plan: BulkPlan, ids: readonly string[]): Promise<void> {
  const parts = chunk(ids);
  // A job left behind by a full disk must not be applied to these messages.
  store.deleteKv(JOB);
  await store.writeInTurns([...parts.entries()], 1, (batch) => {
    for (const [part, partIds] of batch) store.setKv(idsKey(part), partIds);
  });
  // Written last, so that the job never exists with an incomplete list of messages.
  store.setKv(JOB, { ...plan, parts: parts.length } satisfies SavedBulk);
}

export const unfinishedBulk = (store: MailDb) => store.getKv<SavedBulk | null>(JOB, null);

export async function readSavedIds(store: MailDb, { parts }: SavedBulk): Promise<string[]> {
  const ids: string[] = [];
  for (let part = 0; part < parts; part++) {
    await nextTurn();
    ids.push(...store.getKv<string[]>(idsKey(part), []));
  }
  return ids;
}

export async function deleteSavedBulk(store: MailDb): Promise<void> {
  const parts = unfinishedBulk(store)?.parts ?? 0;
  store.deleteKv(JOB);
  await store.writeInTurns([...Array(parts).keys()], 1, (batch) => {
    for (const part of batch) store.deleteKv(idsKey(part));
  });
}
