import { domainOfEmail, isSameOrSubdomain } from "./addresses";
import { MB } from "./messageSize";
import type { Account, ProviderKind, ServerSettings } from "./records/accounts";
import type { MailPreset } from "./records/sync";

export const server = (host: string, port: number, secure = true): ServerSettings => ({ host, port, secure });

const GMAIL = {
  id: "gmail",
  oauth: "gmail",
  imap: server("imap.gmail.com", 993),
  smtp: server("smtp.gmail.com", 465),
  appPasswordUrl: "https://myaccount.google.com/apppasswords",
  twoStepUrl: "https://myaccount.google.com/signinoptions/two-step-verification",
  domains: ["gmail.com", "googlemail.com"],
  label: "Gmail",
  sizeLimitBytes: 25 * MB,
  smtpHosts: ["smtp.gmail.com", "smtp.googlemail.com"],
} satisfies MailPreset;

const OUTLOOK = {
  id: "outlook",
  oauth: "microsoft",
  imap: server("outlook.office365.com", 993),
  smtp: server("smtp.office365.com", 587, false),
  appPasswordUrl: null,
  twoStepUrl: null,
  domains: [
    "outlook.com",
    "hotmail.com",
    "live.com",
    "msn.com",
    "hotmail.co.uk",
    "hotmail.co.th",
    "live.co.uk",
  ],
  label: "Outlook",
  sizeLimitBytes: 20 * MB,
  ignoreServerSize: true,
  smtpHosts: ["smtp.office365.com", "smtp-mail.outlook.com", "smtp.live.com"],
} satisfies MailPreset;

export const YAHOO = {
  id: "yahoo",
  oauth: null,
  imap: server("imap.mail.yahoo.com", 993),
  smtp: server("smtp.mail.yahoo.com", 465),
  appPasswordUrl: "https://login.yahoo.com/myaccount/security/app-password",
  twoStepUrl: "https://login.yahoo.com/myaccount/security/two-step-verification",
  domains: [
    "yahoo.com",
    "ymail.com",
    "rocketmail.com",
    "yahoo.co.uk",
    "yahoo.co.th",
    "yahoo.co.in",
    "yahoo.de",
    "yahoo.fr",
  ],
  label: "Yahoo Mail",
  sizeLimitBytes: 25 * MB,
  smtpHosts: ["smtp.mail.yahoo.com"],
} satisfies MailPreset;

export const ICLOUD = {
  id: "icloud",
  oauth: null,
  imap: server("imap.mail.me.com", 993),
  smtp: server("smtp.mail.me.com", 587, false),
  appPasswordUrl: "https://account.apple.com/account/manage",
  twoStepUrl: "https://support.apple.com/en-us/102660",
  domains: ["icloud.com", "me.com", "mac.com"],
  label: "iCloud Mail",
  sizeLimitBytes: 20 * MB,
  smtpHosts: ["smtp.mail.me.com"],
} satisfies MailPreset;

/** Any other provider. */
const OTHER = {
  id: "other",
  oauth: null,
  imap: null,
  smtp: null,
  appPasswordUrl: null,
  twoStepUrl: null,
  domains: [],
  label: null,
  sizeLimitBytes: null,
  smtpHosts: [],
} satisfies MailPreset;

/** In the order in which the user is offered them. */
export const MAIL_PRESETS: readonly MailPreset[] = [GMAIL, OUTLOOK, YAHOO, ICLOUD, OTHER];

/** The servers of providers whose accounts need no settings of their own. */
const PROVIDER_SERVERS: Record<
  Exclude<ProviderKind, "imap">,
  { imap: ServerSettings; smtp: ServerSettings }
> = { gmail: GMAIL, microsoft: OUTLOOK };

type Servers = { imap?: ServerSettings; smtp?: ServerSettings };

/** Accounts of the large providers always use that provider's servers, whatever else is stored with them. */
export function serversOf(account: Pick<Account, "provider"> & Servers): Servers {
  return account.provider === "imap" ? account : PROVIDER_SERVERS[account.provider];
}

export function presetById(id: string): MailPreset {
  return MAIL_PRESETS.find((preset) => preset.id === id) ?? OTHER;
}

export function presetForEmail(address: string): MailPreset | null {
  const domain = domainOfEmail(address);
  return MAIL_PRESETS.find(({ domains }) => domains.includes(domain)) ?? null;
}

export function presetForAccount(
  account: Pick<Account, "provider" | "email"> & { smtpHost?: string | null },
): MailPreset | null {
  if (account.provider === "gmail") return GMAIL;
  if (account.provider === "microsoft") return OUTLOOK;
  const host = (account.smtpHost ?? "").trim().toLowerCase();
  const byHost = MAIL_PRESETS.find(({ smtpHosts }) =>
    smtpHosts.some((known) => isSameOrSubdomain(host, known)),
  );
  return byHost ?? presetForEmail(account.email);
}
