import { Resolver } from "node:dns/promises";
import { domainOfEmail } from "../../common/addresses";
import { ICLOUD, server, YAHOO } from "../../common/mailPresets";
import type { ServerSettings } from "../../common/records/accounts";
import type { DiscoveryResult } from "../../common/records/sync";

const MX_TIMEOUT_MS = 4000;

type KnownProvider = Omit<DiscoveryResult, "confident">;

const GMAIL: KnownProvider = { provider: "gmail" };
const MICROSOFT: KnownProvider = { provider: "microsoft" };
const ZOHO = withServers(server("imap.zoho.com", 993), server("smtp.zoho.com", 465));
const FASTMAIL = withServers(server("imap.fastmail.com", 993), server("smtp.fastmail.com", 465));
/** Proton's mail is accessed through its bridge program on the user's computer. */
const PROTON = withServers(server("127.0.0.1", 1143, false), server("127.0.0.1", 1025, false));

const PROVIDERS_BY_DOMAIN = new Map<string, KnownProvider>([
  ["gmail.com", GMAIL],
  ["googlemail.com", GMAIL],
  ["outlook.com", MICROSOFT],
  ["hotmail.com", MICROSOFT],
  ["live.com", MICROSOFT],
  ["msn.com", MICROSOFT],
  ["yahoo.com", withServers(YAHOO.imap, YAHOO.smtp)],
  ["icloud.com", withServers(ICLOUD.imap, ICLOUD.smtp)],
  ["me.com", withServers(ICLOUD.imap, ICLOUD.smtp)],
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
  const guess = withServers(server(`imap.${domain}`, 993), server(`smtp.${domain}`, 587, false));
  return { ...guess, confident: false };
}

function withServers(imap: ServerSettings, smtp: ServerSettings): KnownProvider {
  return { provider: "imap", imap, smtp };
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
