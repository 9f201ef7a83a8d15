import type { BulkCount, BulkOp, BulkProgress, BulkScope } from "../../common/records/bulk";

export interface BulkRequests {
  count(scope: BulkScope): BulkCount;
  /** The token comes from `count`, stands for the mail counted there, and works once. */
  run(token: string, op: BulkOp): { jobId: string; total: number };
}

export interface BulkEvents {
  "bulk:progress": BulkProgress;
}
