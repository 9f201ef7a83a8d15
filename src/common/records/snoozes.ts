export interface Snooze {
  messageId: string;
  accountId: string;
  /** The folder that the message was in when it was snoozed. */
  folderId: string;
  until: string;
  createdAt: string;
  /** Null while the message is still snoozed. */
  wokeAt: string | null;
}
