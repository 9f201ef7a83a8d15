import { RPC_ERRORS } from "../../../common/plugins/messages";
import type { Caller } from "./method";
import { invalid, RpcFailure } from "./method";

/** Where a plug-in may go on the network: only what its manifest names, and only over an encrypted line. */

/** As the URL parser writes them. */
export const LOOPBACK = ["localhost", "127.0.0.1", "[::1]"];

/** Would let a plug-in speak as somebody else. */
const FORBIDDEN_HEADERS = [
  "cookie",
  "authorization-zm47",
  "authorization-nuvelo",
  "host",
  "origin",
  "referer",
  "x-zm47-install",
  "x-nuvelo-install",
  "proxy-authorization",
];

/** The address that is meant, when the plug-in may reach it; throws its refusal otherwise. */
export function reachable(address: string, { plugin }: Caller): URL {
  const reject = (reason: string) => invalid(`url rejected (${reason})`);
  if (!URL.canParse(address)) throw reject("invalid-url");
  const url = new URL(address);
  if (url.username || url.password) throw reject("credentials-in-url");
  const isSafe = url.protocol === "https:" || (url.protocol === "http:" && LOOPBACK.includes(url.hostname));
  if (!isSafe) throw reject("scheme");
  if (!plugin.manifest.allowedDomains.some((pattern) => hostMatches(url.hostname, pattern))) {
    const message = `${url.hostname} is not in the plugin's allowedDomains`;
    throw new RpcFailure(RPC_ERRORS.DOMAIN_NOT_ALLOWED, message);
  }
  return url;
}

/** "*.example.com" means every host under the domain, but not the domain. */
export function hostMatches(host: string, pattern: string): boolean {
  const name = withoutFinalDot(host.toLowerCase());
  const wanted = pattern.toLowerCase();
  if (!wanted.startsWith("*.")) return name === wanted;
  return name.endsWith(wanted.slice(1)) && name.length > wanted.length - 1;
}

/** The final dot of a full name changes nothing but its text. */
const withoutFinalDot = (host: string) => host.replace(/\.$/, "");

/** What is left of the headers that a plug-in asks for. */
export function allowedHeaders(headers: Record<string, unknown>): Record<string, string> {
  const allowed: Record<string, string> = {};
  for (const [given, value] of Object.entries(headers)) {
    const name = given.toLowerCase();
    const isAllowed = /^[a-z0-9-]+$/.test(name) && !FORBIDDEN_HEADERS.includes(name);
    if (isAllowed && !/[\r\n]/.test(String(value))) allowed[name] = String(value);
  }
  return allowed;
}
