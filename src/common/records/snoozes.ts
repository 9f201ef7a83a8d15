export interface Snooze {
  messageId: string;
  accountId: string;
  /** Where the message lay when it was snoozed. */
  folderId: string;
  until: string;
  createdAt: string;
  /** Null while the message sleeps. */
  wokeAt: string | null;
}
