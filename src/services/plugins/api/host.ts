import { z } from "zod";
import { RPC_ERRORS } from "../../../common/plugins/messages";
import { RateLimit } from "../../../common/plugins/rateLimit";
import { ResponseTooLarge, readText } from "../../../core/readResponse";
import { cleanBase64 } from "../base64";
import type { PluginFailures } from "../host/failures";
import type { InstalledPlugins } from "../host/installed";
import { redactError } from "../redactError";
import { type HostMethods, invalid, method, notAvailable, RpcFailure } from "./method";
import { allowedHeaders, requireAllowedUrl } from "./networkAccess";
import {
  anything,
  base64Length,
  clampedInteger,
  lenientParameters,
  noParameters,
  parameters,
  text,
  truncatedText,
} from "./parameters";

const FETCH_BODY_MAX = 5 * 1024 * 1024;
const METHODS = ["GET", "POST", "PUT", "PATCH", "DELETE", "HEAD"];

const fetchParameters = parameters("host.fetch", {
  url: text("url", 4096),
  method: z.string().toUpperCase().catch("GET"),
  headers: z.record(z.string(), z.unknown()).catch({}),
  body: anything,
  bodyBase64: z.string().optional().catch(undefined),
  timeoutMs: clampedInteger(1000, 60_000, 20_000),
});

/**
 * The methods for information about this program, network access and error reports. Their permission is null: every
 * plug-in may call them.
 */
export function hostMethods(
  installed: InstalledPlugins,
  failures: PluginFailures,
  /** Maps hosts to test servers; null outside tests. */
  testServers: Record<string, string> | null,
): HostMethods {
  const reports = new RateLimit();

  return {
    "host.info": method(null, "anytime", noParameters, (_, { plugin }) => installed.hostInfo(plugin)),

    "host.fetch": method(null, "anytime", fetchParameters, async (params, caller) => {
      const url = requireAllowedUrl(params.url, caller);
      if (!METHODS.includes(params.method)) throw invalid("unsupported method");
      const headers = allowedHeaders(params.headers);
      const body = await bodyOf(params, headers);
      const target = testServers ? testServerUrl(url, testServers) : url.href;
      return sendRequest(target, { method: params.method, headers, body }, params.timeoutMs);
    }),

    "host.reportError": method(
      null,
      "anytime",
      lenientParameters({ message: truncatedText(2000) }),
      ({ message = "unknown error" }, { plugin, surface }) => {
        if (reports.tryUse(plugin.id)) failures.pageFailed(plugin.id, surface, redactError(message));
      },
    ),
  };
}

/** Returns the request's body, and sets the content type of a JSON body if the plug-in gave none. */
async function bodyOf(
  { body, bodyBase64 }: z.output<typeof fetchParameters>,
  headers: Record<string, string>,
): Promise<string | Buffer | undefined> {
  if (bodyBase64 !== undefined) {
    const isSound = bodyBase64.length <= base64Length(FETCH_BODY_MAX) && !/\s/.test(bodyBase64);
    const clean = isSound ? await cleanBase64(bodyBase64) : null;
    if (clean === null) throw invalid("bodyBase64 is not valid or too large");
    const bytes = Buffer.from(clean, "base64");
    if (bytes.length > FETCH_BODY_MAX) throw invalid("body too large");
    return bytes;
  }
  if (body === undefined || body === null) return undefined;
  const written = typeof body === "string" ? body : JSON.stringify(body);
  if (written.length > FETCH_BODY_MAX) throw invalid("body too large");
  if (typeof body !== "string") headers["content-type"] ??= "application/json";
  return written;
}

/** Makes one request. Redirects are left to the plug-in: they could lead to a host that it may not reach. */
async function sendRequest(address: string, init: RequestInit, timeoutMs: number) {
  const limit = AbortSignal.timeout(timeoutMs);
  try {
    const response = await fetch(address, { ...init, redirect: "manual", signal: limit });
    const { ok, status } = response;
    const headers = Object.fromEntries([...response.headers].filter(([name]) => name !== "set-cookie"));
    return { ok, status, headers, bodyText: await readText(response, FETCH_BODY_MAX) };
  } catch (error) {
    if (error instanceof ResponseTooLarge) throw invalid("response too large");
    if (limit.aborted) throw new RpcFailure(RPC_ERRORS.TIMEOUT, "request timed out");
    throw notAvailable("network error");
  }
}

function testServerUrl(url: URL, servers: Record<string, string>): string {
  const base = servers[url.host] ?? servers[url.hostname];
  if (!base) throw notAvailable("network error");
  return base.replace(/\/+$/, "") + url.pathname + url.search;
}
