import type { Recovery } from "../../common/records/drawing";

export interface RecoveryRequests {
  /** Null unless this page replaces one that hung or crashed. Answers only once. */
  take(): Recovery | null;
}
