import type {
  ContactCounts,
  ContactExportResult,
  ContactImportResult,
  ContactRemoveScope,
  ContactSyncStatus,
} from "../../common/records/contacts";

export interface ContactsRequests {
  status(): ContactSyncStatus[];
  setSync(accountId: string, enabled: boolean): ContactSyncStatus;
  setServerUrl(accountId: string, url: string | null): ContactSyncStatus;
  syncNow(accountId?: string): ContactSyncStatus[];
  importText(filename: string, text: string): ContactImportResult;
  /** Lets the user choose the file; null if they cancel. */
  importFile(): ContactImportResult | null;
  /** `includeMail` adds the people who are known only from mail. Null if the user cancels. */
  exportFile(includeMail?: boolean): ContactExportResult | null;
  remove(scope: ContactRemoveScope): number;
  counts(): ContactCounts;
  /** The names that the user has saved, by address in lower case, without those that could mean another address. */
  savedNames(emails: string[]): Record<string, string>;
}

export interface ContactsEvents {
  "contacts:changed": Record<string, never>;
  "contacts:status": ContactSyncStatus;
}
