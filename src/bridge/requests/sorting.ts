import type { SortingState } from "../../common/records/categories";

export interface SortingRequests {
  status(): SortingState;
  /** Hides the progress screen; the sorting goes on. */
  background(): void;
  /** The user has seen the result. */
  ack(): void;
}

export interface SortingEvents {
  "sorting:status": SortingState;
}
