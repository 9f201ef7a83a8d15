import type { Account } from "../../common/records/accounts";
import type { ContactSource, ContactSyncErrorCode } from "../../common/records/contacts";
import { carddavUnsupported } from "./carddav/startAddresses";

export type SyncedSource = Exclude<ContactSource, "import" | "mail">;
export const SYNCED_SOURCES: readonly SyncedSource[] = ["google", "microsoft", "carddav"];

export interface ContactSourceChoice {
  source: SyncedSource;
  /** Why this account's contacts can't be synced. */
  blocked: Extract<ContactSyncErrorCode, "unsupported-google" | "unsupported-microsoft"> | null;
}

/** The source of an account's contacts. Google and Microsoft provide them only after a sign-in on their own page. */
export function contactSourceFor(
  account: Pick<Account, "authKind" | "provider" | "email" | "imap">,
): ContactSourceChoice {
  const { authKind, provider, email, imap } = account;
  const isOAuth = authKind === "oauth";
  if (isOAuth && provider === "gmail") return { source: "google", blocked: null };
  if (isOAuth && provider === "microsoft") return { source: "microsoft", blocked: null };
  const unsupportedProvider = carddavUnsupported(email, imap?.host);
  if (provider === "gmail" || unsupportedProvider === "google")
    return { source: "google", blocked: "unsupported-google" };
  if (provider === "microsoft" || unsupportedProvider === "microsoft") {
    return { source: "microsoft", blocked: "unsupported-microsoft" };
  }
  return { source: "carddav", blocked: null };
}
