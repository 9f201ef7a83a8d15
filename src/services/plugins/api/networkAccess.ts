import { hasSafeScheme, isAllowedHost } from "../../../common/plugins/domains";
import { RPC_ERRORS } from "../../../common/plugins/messages";
import type { Caller } from "./method";
import { invalid, RpcFailure } from "./method";

/** These headers would let a plug-in impersonate others. Earlier versions wrote "zm47" for "nuvelo". */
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

/** Returns the parsed address if the plug-in may reach it; throws otherwise. */
export function requireAllowedUrl(address: string, { plugin }: Caller): URL {
  const rejection = (reason: string) => invalid(`url rejected (${reason})`);
  if (!URL.canParse(address)) throw rejection("invalid-url");
  const url = new URL(address);
  if (url.username || url.password) throw rejection("credentials-in-url");
  if (!hasSafeScheme(url)) throw rejection("scheme");
  if (!isAllowedHost(url.hostname, plugin.manifest.allowedDomains)) {
    const message = `${url.hostname} is not in the plugin's allowedDomains`;
    throw new RpcFailure(RPC_ERRORS.DOMAIN_NOT_ALLOWED, message);
  }
  return url;
}

/** Filters the headers that a plug-in wants to send. */
export function allowedHeaders(headers: Record<string, unknown>): Record<string, string> {
  const allowed: Record<string, string> = {};
  for (const [given, value] of Object.entries(headers)) {
    const name = given.toLowerCase();
    const isAllowed = /^[a-z0-9-]+$/.test(name) && !FORBIDDEN_HEADERS.includes(name);
    if (isAllowed && !/[\r\n]/.test(String(value))) allowed[name] = String(value);
  }
  return allowed;
}
