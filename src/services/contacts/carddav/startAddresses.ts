import { resolveSrv, resolveTxt } from "node:dns/promises";
import { domainOfEmail, isWithin } from "../../../common/addresses";
import { isIp, registrableDomain } from "../../../core/domains";

const WELL_KNOWN = "/.well-known/carddav";

/** Providers whose address books don't lie where their mail domain says. */
const CARDDAV_PRESETS: { domains: RegExp; address: string }[] = [
  { domains: /(?:^|\.)(?:icloud|me|mac)\.com$/, address: "https://contacts.icloud.com/" },
  {
    domains: /(?:^|\.)(?:fastmail\.(?:com|fm|net|org|co\.uk|de|es|jp|to)|messagingengine\.com)$/,
    address: "https://carddav.fastmail.com/",
  },
  {
    domains: /(?:^|\.)(?:yahoo\.[a-z]{2,3}(?:\.[a-z]{2})?|ymail\.com|rocketmail\.com)$/,
    address: "https://carddav.address.yahoo.com/",
  },
  { domains: /(?:^|\.)aol\.com$/, address: "https://carddav.aol.com/" },
  { domains: /(?:^|\.)gmx\.(?:net|de|at|ch|com)$/, address: "https://carddav.gmx.net/" },
  { domains: /(?:^|\.)web\.de$/, address: "https://carddav.web.de/" },
  { domains: /(?:^|\.)mailbox\.org$/, address: "https://dav.mailbox.org/" },
  { domains: /(?:^|\.)posteo\.(?:de|net)$/, address: "https://posteo.de:8843/" },
  { domains: /(?:^|\.)zoho(?:mail)?\.(?:com|eu|in)$/, address: "https://contacts.zoho.com/" },
];

const GOOGLE = /^(?:gmail|googlemail)\.com$/;
const MICROSOFT = /^(?:outlook|hotmail|live|msn)\.[a-z]{2,3}(?:\.[a-z]{2})?$/;

/** Providers that keep contacts from accounts with a password. */
export function carddavUnsupported(email: string, imapHost = ""): "google" | "microsoft" | null {
  const domain = domainOfEmail(email);
  const host = imapHost.toLowerCase();
  if (GOOGLE.test(domain) || host === "imap.gmail.com") return "google";
  const isMicrosoft = isWithin(host, "office365.com") || isWithin(host, "outlook.com");
  return MICROSOFT.test(domain) || isMicrosoft ? "microsoft" : null;
}

/** Where to look for an account's address books, the likeliest place first. The password goes there. */
export function carddavCandidates(email: string, imapHost?: string, serverUrl?: string | null): string[] {
  const domain = domainOfEmail(email);
  const host = imapHost?.toLowerCase() ?? "";
  const presets = CARDDAV_PRESETS.filter(({ domains }) => domains.test(domain) || domains.test(host));
  const parent = parentDomain(host);
  return [
    ...new Set([
      ...givenAddresses(serverUrl),
      ...presets.map(({ address }) => address),
      ...(domain ? [`https://${domain}${WELL_KNOWN}`] : []),
      ...(parent && parent !== domain ? [`https://${parent}${WELL_KNOWN}`] : []),
    ]),
  ];
}

function givenAddresses(serverUrl: string | null | undefined): string[] {
  if (!serverUrl || !URL.canParse(serverUrl)) return [];
  const { href, origin, pathname } = new URL(serverUrl);
  return pathname === "/" ? [origin + WELL_KNOWN, href] : [href];
}

/** The host one level up, as long as it belongs to the same owner. A server known by its number has none. */
export function parentDomain(host: string): string | null {
  if (!host || isIp(host)) return null;
  const parent = host.slice(host.indexOf(".") + 1);
  return isWithin(parent, registrableDomain(host)) ? parent : host;
}

/**
 * The servers that a mail domain names in the DNS. Anybody on the way can forge that answer, so it only counts within
 * the domains that the account belongs to anyway.
 */
export async function carddavSrv(domain: string, imapHost = ""): Promise<string[]> {
  const name = `_carddavs._tcp.${domain}`;
  const owners = [domain, imapHost].filter((host) => host).map(registrableDomain);
  const records = (await resolveSrv(name).catch(() => [])).filter(
    ({ name: target }) => target && owners.includes(registrableDomain(target)),
  );
  if (records.length === 0) return [];
  const texts = (await resolveTxt(name).catch(() => [])).flat();
  const path = texts.find((text) => text.startsWith("path="))?.slice("path=".length) || WELL_KNOWN;
  return records
    .sort((a, b) => a.priority - b.priority || b.weight - a.weight)
    .map(({ name: target, port }) => {
      const place = port && port !== 443 ? `${target}:${port}` : target;
      return `https://${place}${path.startsWith("/") ? path : `/${path}`}`;
    });
}
