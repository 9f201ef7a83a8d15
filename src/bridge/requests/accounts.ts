import type { Account } from "../../common/records/accounts";
import type { AccountInput, AccountPatch } from "../../common/records/requests";
import type { AccountTestResult, DiscoveryResult, OAuthProvider } from "../../common/records/sync";

export interface AccountsRequests {
  list(): Account[];
  discover(email: string): DiscoveryResult;
  test(input: AccountInput): AccountTestResult;
  oauthAvailable(): Record<OAuthProvider, boolean>;
  add(input: AccountInput): Account;
  update(id: string, patch: AccountPatch): Account;
  remove(id: string): void;
  /** Adds an account through the provider's sign-in in the browser. */
  oauth(provider: OAuthProvider): Account;
}

export interface AccountsEvents {
  "accounts:changed": Record<string, never>;
}
