import { lookup } from "node:dns";
import { Agent as HttpAgent, type IncomingMessage, request } from "node:http";
import { Agent as HttpsAgent } from "node:https";
import { BlockList, isIP, type LookupFunction } from "node:net";
import { pipeline, Readable, type Transform } from "node:stream";
import { createBrotliDecompress, createUnzip } from "node:zlib";
import { Refusal } from "../common/codedError";
import { isLoopbackHost } from "./domains";

const REDIRECTS_MAX = 20;
const REDIRECTS = [301, 302, 303, 307, 308];
const WITHOUT_BODY = [204, 205, 304];
const IDLE_MS = 5000;

const DECODERS = new Map<string, () => Transform>([
  ["gzip", createUnzip],
  ["deflate", createUnzip],
  ["br", createBrotliDecompress],
]);

/** 198.18.0.0/15 is missing on purpose: some proxies map the whole internet into it. */
const LOCAL_IPV4 = [
  ["0.0.0.0", 8],
  ["10.0.0.0", 8],
  ["100.64.0.0", 10],
  ["127.0.0.0", 8],
  ["169.254.0.0", 16],
  ["172.16.0.0", 12],
  ["192.168.0.0", 16],
] as const;

const LOCAL_IPV6 = [
  ["::", 96],
  ["fc00::", 7],
  ["fe80::", 10],
  ["fec0::", 10],
] as const;

const LOCAL = new BlockList();
for (const [network, bits] of LOCAL_IPV4) {
  LOCAL.addSubnet(network, bits, "ipv4");
  // The same addresses behind a NAT64 gateway. The list handles the IPv4-mapped form automatically.
  LOCAL.addSubnet(`64:ff9b::${network}`, 96 + bits, "ipv6");
}
for (const [network, bits] of LOCAL_IPV6) LOCAL.addSubnet(network, bits, "ipv6");

/** Whether an IP address is outside this computer and its local network. */
export const isPublicAddress = (address: string): boolean =>
  !LOCAL.check(address, isIP(address) === 6 ? "ipv6" : "ipv4");

interface RequestOptions {
  headers: Record<string, string>;
  signal: AbortSignal;
  /** Makes the request a POST, whose redirects are not followed. */
  body?: string;
}

export type RestrictedFetch = (url: string, options: RequestOptions) => Promise<Response>;

/** Like `fetch`, but connects only to the IP addresses that `isAllowed` accepts, also after a redirect. */
export function createRestrictedFetch(isAllowed: (address: string) => boolean): RestrictedFetch {
  // Separate agents, so that a connection opened without the check is never reused.
  const settings = { lookup: restrictedLookup(isAllowed), keepAlive: true, timeout: IDLE_MS };
  const [plain, secure] = [new HttpAgent(settings), new HttpsAgent(settings)];

  function send(url: URL, { headers, signal, body }: RequestOptions): Promise<IncomingMessage> {
    // Connecting to an IP address involves no look-up.
    const host = url.hostname.replace(/^\[|\]$/g, "");
    if (isIP(host) && !isAllowed(host)) throw new Refusal("local-address");
    const agent = url.protocol === "https:" ? secure : plain;
    const method = body === undefined ? "GET" : "POST";
    return new Promise((resolve, reject) => {
      request(url, { agent, method, signal, headers: { "user-agent": "Mozilla/5.0", ...headers } }, resolve)
        .on("error", reject)
        // A server that switches protocols ends the request without an answer or an error.
        .on("close", () => reject(new Refusal("no-answer")))
        .end(body);
    });
  }

  return async (address, options) => {
    let url = new URL(address);
    for (let redirects = 0; redirects <= REDIRECTS_MAX; redirects++) {
      const response = await send(url, options);
      const { location } = response.headers;
      const isRedirect = REDIRECTS.includes(response.statusCode ?? 0) && options.body === undefined;
      if (!isRedirect || !location) return toResponse(response);
      response.destroy();
      url = new URL(location, url);
    }
    throw new Refusal("too-many-redirects");
  };
}

/** For every address that a mail's sender can choose: it must not lead into this computer or its network. */
export const publicFetch = createRestrictedFetch(isPublicAddress);

/** For automated runs, whose servers listen on this computer. */
export const publicOrLoopbackFetch = createRestrictedFetch(
  (address) => isPublicAddress(address) || isLoopbackHost(address),
);

/**
 * Checks the very addresses that the socket connects to. A separate look-up could get another answer (DNS rebinding).
 */
function restrictedLookup(isAllowed: (address: string) => boolean): LookupFunction {
  return (hostname, options, done) => {
    lookup(hostname, { ...options, all: true }, (error, found) => {
      const allowed = error ? [] : found.filter(({ address }) => isAllowed(address));
      const [first] = allowed;
      if (!first) done(error ?? new Refusal("local-address"), []);
      else done(null, options.all ? allowed : first.address, first.family);
    });
  };
}

/** Only the content type header is kept. */
function toResponse(response: IncomingMessage): Response {
  const { statusCode: status = 0, headers } = response;
  const init = { status, headers: { "content-type": headers["content-type"] ?? "" } };
  if (WITHOUT_BODY.includes(status)) {
    response.destroy();
    return new Response(null, init);
  }
  const decoder = DECODERS.get(headers["content-encoding"]?.toLowerCase() ?? "");
  // A failure reaches the reader through the last stream.
  const body = decoder ? pipeline(response, decoder(), () => {}) : response;
  return new Response(Readable.toWeb(body), init);
}
