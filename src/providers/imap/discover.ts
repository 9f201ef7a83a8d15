import { Resolver } from "node:dns/promises";
import { domainOfEmail } from "../../common/addresses";
import { ICLOUD, server, YAHOO } from "../../common/mailPresets";
import type { DiscoveryResult } from "../../common/records/sync";

const MX_TIMEOUT_MS = 4000;

type KnownProvider = Omit<DiscoveryResult, "confident">;

const GMAIL: KnownProvider = { provider: "gmail" };
const MICROSOFT: KnownProvider = { provider: "microsoft" };
const ZOHO: KnownProvider = {
  provider: "imap",
  imap: server("imap.zoho.com", 993),
  smtp: server("smtp.zoho.com", 465),
};
const FASTMAIL: KnownProvider = {
  provider: "imap",
  imap: server("imap.fastmail.com", 993),
  smtp: server("smtp.fastmail.com", 465),
};
/** Proton's mail is accessed through its bridge program on the user's computer. */
const PROTON: KnownProvider = {
  provider: "imap",
  imap: server("127.0.0.1", 1143, false),
  smtp: server("127.0.0.1", 1025, false),
};
const serversOf = ({ imap, smtp }: typeof YAHOO | typeof ICLOUD): KnownProvider => ({
  provider: "imap",
  imap,
  smtp,
});

const PROVIDERS_BY_DOMAIN = new Map<string, KnownProvider>([
  ["gmail.com", GMAIL],
  ["googlemail.com", GMAIL],
  ["outlook.com", MICROSOFT],
  ["hotmail.com", MICROSOFT],
  ["live.com", MICROSOFT],
  ["msn.com", MICROSOFT],
  ["yahoo.com", serversOf(YAHOO)],
  ["icloud.com", serversOf(ICLOUD)],
  ["me.com", serversOf(ICLOUD)],
  ["zoho.com", ZOHO],
  ["fastmail.com", FASTMAIL],
  ["proton.me", PROTON],
]);

/** Identifies a domain's mail provider by the suffix of its MX host. */
const MX_HINTS: readonly [ending: string, found: KnownProvider][] = [
  ["google.com", GMAIL],
  ["googlemail.com", GMAIL],
  ["outlook.com", MICROSOFT],
  ["office365.com", MICROSOFT],
  ["mail.protection.outlook.com", MICROSOFT],
  ["zoho.com", ZOHO],
  ["messagingengine.com", FASTMAIL],
];

/** Suggests the servers for an address; never fails. */
export async function discover(email: string, resolveMx = mailHostsOf): Promise<DiscoveryResult> {
  const domain = domainOfEmail(email);
  const known = PROVIDERS_BY_DOMAIN.get(domain);
  if (known) return { ...known, confident: true };
  for (const host of domain ? await resolveMx(domain) : []) {
    const hint = MX_HINTS.find(([ending]) => host.endsWith(ending));
    if (hint) return { ...hint[1], confident: true };
  }
  return {
    provider: "imap",
    imap: server(`imap.${domain}`, 993),
    smtp: server(`smtp.${domain}`, 587, false),
    confident: false,
  };
}

/** The MX hosts, most preferred first; empty if the look-up fails or times out. */
async function mailHostsOf(domain: string): Promise<string[]> {
  const resolver = new Resolver();
  const limit = setTimeout(() => resolver.cancel(), MX_TIMEOUT_MS);
  try {
    const records = await resolver.resolveMx(domain);
    return records.sort((a, b) => a.priority - b.priority).map(({ exchange }) => exchange.toLowerCase());
  } catch {
    return [];
  } finally {
    clearTimeout(limit);
  }
}
