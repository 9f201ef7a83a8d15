import type { BulkOp, BulkScope } from "../../common/records/bulk";
import { chunk } from "../../core/bulk/plan";
import type { MailDb } from "../../core/mailDb";
import { nextTurn } from "../../core/turns";
import type { ServerMail } from "./serverOnlyMail";

const JOB = "bulk:job";
const idsKey = (part: number) => `bulk:ids:${part}`;

/** What is being done to everything in a view. */
interface BulkPlan {
  scope: BulkScope;
  op: BulkOp;
  onServer: ServerMail[];
}

export type NotedBulk = BulkPlan & { parts: number };

/** Notes it until it is done, so that it goes on when the program has ended in between. */
export async function noteBulk(store: MailDb, plan: BulkPlan, ids: readonly string[]): Promise<void> {
  const parts = chunk(ids);
  // One that a full disk has left here must not be done to these messages.
  store.dropKv(JOB);
  await store.writeInTurns([...parts.entries()], 1, (batch) => {
    for (const [part, some] of batch) store.setKv(idsKey(part), some);
  });
  // Last, so that it never stands for fewer messages than were chosen.
  store.setKv(JOB, { ...plan, parts: parts.length } satisfies NotedBulk);
}

export const unfinishedBulk = (store: MailDb) => store.getKv<NotedBulk | null>(JOB, null);

export async function notedIds(store: MailDb, { parts }: NotedBulk): Promise<Set<string>> {
  const ids = new Set<string>();
  for (let part = 0; part < parts; part++) {
    await nextTurn();
    for (const id of store.getKv<string[]>(idsKey(part), [])) ids.add(id);
  }
  return ids;
}

export async function forgetBulk(store: MailDb): Promise<void> {
  const parts = unfinishedBulk(store)?.parts ?? 0;
  store.dropKv(JOB);
  await store.writeInTurns([...Array(parts).keys()], 1, (batch) => {
    for (const part of batch) store.dropKv(idsKey(part));
  });
}
