import { domainOfEmail, isSameOrSubdomain } from "./addresses";
import type { Account } from "./records/accounts";
import type { AppSettings } from "./records/settings";

/** Domains of personal mailboxes, as opposed to those of a company or a school. */
const CONSUMER_DOMAINS = [
  "gmail.com",
  "googlemail.com",
  "outlook.com",
  "hotmail.com",
  "live.com",
  "msn.com",
  "yahoo.com",
  "yahoo.co.uk",
  "yahoo.co.jp",
  "ymail.com",
  "icloud.com",
  "me.com",
  "mac.com",
  "proton.me",
  "protonmail.com",
  "gmx.com",
  "gmx.net",
  "aol.com",
  "zoho.com",
  "yandex.com",
  "fastmail.com",
  "mail.com",
  "hey.com",
];

const isConsumerDomain = (email: string) =>
  CONSUMER_DOMAINS.some((domain) => isSameOrSubdomain(domainOfEmail(email), domain));

/** AI is off for company accounts at Google or Microsoft until the user turns it on. */
export function isAiAllowed(
  { ai }: Pick<AppSettings, "ai">,
  { id, provider, email }: Pick<Account, "id" | "provider" | "email">,
): boolean {
  return ai.accounts[id] ?? (provider === "imap" || isConsumerDomain(email));
}
