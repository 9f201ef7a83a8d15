import type { PageRecoveryState } from "../../common/records/suspects";

export interface RecoveryRequests {
  /** Null unless this page replaces one that hung or crashed, and on every call after the first. */
  take(): PageRecoveryState | null;
}
