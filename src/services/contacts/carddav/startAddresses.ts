import { resolveSrv, resolveTxt } from "node:dns/promises";
import { domainOfEmail, isSameOrSubdomain } from "../../../common/addresses";
import { isIp, isLoopbackHost, registrableDomain } from "../../../core/domains";

export const WELL_KNOWN = "/.well-known/carddav";

/** Providers whose address books can't be found from their mail domain. */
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

/** Providers that don't give contacts to accounts that sign in with a password. */
export function carddavUnsupported(email: string, imapHost = ""): "google" | "microsoft" | null {
  const domain = domainOfEmail(email);
  const host = imapHost.toLowerCase();
  if (GOOGLE.test(domain) || host === "imap.gmail.com") return "google";
  const isMicrosoft = isSameOrSubdomain(host, "office365.com") || isSameOrSubdomain(host, "outlook.com");
  return MICROSOFT.test(domain) || isMicrosoft ? "microsoft" : null;
}

/** Where to look for an account's address books, and which hosts may get its password. */
export interface CardDavEndpoints {
  /** The likeliest first. */
  candidates: string[];
  isTrustedHost(hostname: string): boolean;
}

/**
 * The password goes to the domain of the address that the user entered, a known provider, the IMAP host and the hosts
 * in the mail domain's SRV records. Any other candidate is a guess: a domain's web site is often run by another company
 * than its mail.
 */
export async function findCardDavEndpoints(
  email: string,
  imapHost = "",
  serverUrl: string | null = null,
): Promise<CardDavEndpoints> {
  const domain = domainOfEmail(email);
  const host = imapHost.toLowerCase();
  const entered = enteredUrls(serverUrl);
  const presets = CARDDAV_PRESETS.filter(({ domains }) => domains.test(domain) || domains.test(host));
  const fromDns = domain && !serverUrl ? await carddavSrv(domain, host) : [];
  const trusted = [...entered, ...presets.map(({ address }) => address), ...fromDns];
  const guesses = serverUrl ? [] : guessedUrls(domain, host);

  const trustedHosts = trusted.map(hostOf);
  if (isRemote(host)) trustedHosts.push(host);
  // Providers and firms spread their address books over several hosts, so the whole domain counts.
  const trustedDomains = [...entered.map(hostOf), ...trustedHosts.filter(isProvider)].map(registrableDomain);
  return {
    candidates: [...new Set([...trusted, ...guesses])],
    isTrustedHost: (hostname) =>
      trustedHosts.includes(hostname) || trustedDomains.includes(registrableDomain(hostname)),
  };
}

const hostOf = (url: string) => URL.parse(url)?.hostname ?? "";

const isProvider = (host: string) => CARDDAV_PRESETS.some(({ address }) => hostOf(address) === host);

/** False for a mail bridge on this computer, which says nothing about the other programs that listen there. */
const isRemote = (imapHost: string) => imapHost !== "" && !isLoopbackHost(imapHost);

function guessedUrls(domain: string, imapHost: string): string[] {
  const hosts = [domain, parentDomain(imapHost)];
  if (isRemote(imapHost) && !isIp(imapHost)) hosts.push(imapHost);
  return hosts.filter((host) => host).map((host) => `https://${host}${WELL_KNOWN}`);
}

function enteredUrls(serverUrl: string | null): string[] {
  if (!serverUrl || !URL.canParse(serverUrl)) return [];
  const { href, origin, pathname } = new URL(serverUrl);
  return pathname === "/" ? [origin + WELL_KNOWN, href] : [href];
}

/** The host one level up, as long as it belongs to the same owner. An IP address has none. */
export function parentDomain(host: string): string | null {
  if (!host || isIp(host)) return null;
  const parent = host.slice(host.indexOf(".") + 1);
  return isSameOrSubdomain(parent, registrableDomain(host)) ? parent : host;
}

/**
 * The servers that a mail domain names in the DNS. That answer can be forged in transit, so only servers
 * within the account's own domains are accepted.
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
