import { useResponse } from "../store/useResponse";

/** Whether the tracking service has answered. True until the core has said otherwise, so that no warning flashes. */
export const useTrackingReady = (): boolean =>
  useResponse(() => mail.tracking.isReady(), [], ["tracking:ready"])[0] ?? true;
