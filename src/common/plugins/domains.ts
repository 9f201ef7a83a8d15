/** A plug-in may only reach the hosts that its manifest names, and only over encrypted connections. */

/** As the URL parser writes them. */
const LOOPBACK = ["localhost", "127.0.0.1", "[::1]"];

export const hasSafeScheme = ({ protocol, hostname }: { protocol: string; hostname: string }): boolean =>
  protocol === "https:" || (protocol === "http:" && LOOPBACK.includes(hostname));

/** `host` may also be a pattern: then all hosts that it stands for must be allowed. */
export const isAllowedHost = (host: string, allowedDomains: readonly string[]): boolean =>
  allowedDomains.some((pattern) => hostMatches(host, pattern));

/** "*.example.com" means every host under the domain, but not the domain. */
function hostMatches(host: string, pattern: string): boolean {
  const name = withoutFinalDot(host.toLowerCase());
  const wanted = pattern.toLowerCase();
  if (!wanted.startsWith("*.")) return name === wanted;
  return name.endsWith(wanted.slice(1)) && name.length > wanted.length - 1;
}

/** A host name means the same with or without a final dot. */
const withoutFinalDot = (host: string): string => host.replace(/\.$/, "");
