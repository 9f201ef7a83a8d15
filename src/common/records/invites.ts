/** The user's answer to a calendar invitation; one per account and event. */
export interface InviteResponse {
  accountId: string;
  uid: string;
  partstat: string;
  /** The event's SEQUENCE that was answered. */
  sequence: number;
  respondedAt: string;
}
