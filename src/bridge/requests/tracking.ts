import type { TrackedMessage, TrackedRecipient } from "../../common/records/tracking";

export interface TrackingRequests {
  list(accountId?: string): TrackedMessage[];
  /** `messageId` is the id of the stored message, not its Message-ID header. */
  forMessage(messageId: string): TrackedMessage | null;
  /** False until the tracking service has answered. Until then, opens and clicks are not tracked. */
  isReady(): boolean;
}

export interface TrackingEvents {
  /** `quiet`: the window shows no notice. */
  "tracking:changed": { tracked: TrackedMessage; recipient: TrackedRecipient; quiet?: true };
  "tracking:ready": { isReady: boolean };
}
