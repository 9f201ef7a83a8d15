import { MB } from "../../../common/messageSize";
import { isLoopbackHost, isSecureUrl } from "../../../core/domains";
import { readText } from "../../../core/readResponse";
import {
  CardDavAuthError,
  CardDavNotFoundError,
  CardDavUnconfirmedError,
  ContactsApiError,
} from "../failures";
import { type DavResponse, parseMultistatus } from "./multistatus";
import { WELL_KNOWN } from "./startAddresses";

/** Enough for many cards at once, each with a full-size camera photo. */
const RESPONSE_BYTES_MAX = 100 * MB;
const RESPONSE_TIMEOUT_MS = 30_000;
const ATTEMPTS = 6;
const REDIRECTS = [301, 302, 303, 307, 308];
/** The server is overloaded; trying another kind of request would add to its load. */
const BUSY = [429, 503];

export interface DavOptions {
  username: string;
  password: string;
  /** Whether a host may get the password. */
  isTrustedHost(hostname: string): boolean;
  /** Aborts any request in progress. */
  signal?: AbortSignal;
  fetch?: typeof fetch;
}

export interface DavReply {
  status: number;
  /** The final address, after redirects. */
  url: string;
  text: string;
}

export interface MultistatusReply extends DavReply {
  responses: DavResponse[];
  syncToken: string | null;
}

/** Wraps a request in an XML document with the namespace prefixes that all requests use. */
export const davBody = (root: string, content: string) =>
  `<?xml version="1.0" encoding="utf-8"?><${root} xmlns:d="DAV:" xmlns:card="urn:ietf:params:xml:ns:carddav"` +
  ` xmlns:cs="http://calendarserver.org/ns/">${content}</${root}>`;

/**
 * Speaks WebDAV with one account's servers. A request to any other host carries no password, and only a redirect is
 * accepted from it.
 */
export class DavConnection {
  private readonly authHeader: string;

  constructor(private readonly options: DavOptions) {
    const { username, password } = options;
    this.authHeader = `Basic ${Buffer.from(`${username}:${password}`).toString("base64")}`;
  }

  async request(method: string, url: string, body?: string, depth?: "0" | "1"): Promise<DavReply> {
    let address = new URL(url);
    for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
      const response = await this.send(method, address, body, depth);
      const { status } = response;
      if (!REDIRECTS.includes(status)) {
        if (!this.options.isTrustedHost(address.hostname))
          throw await this.untrustedFailure(address, response);
        if (BUSY.includes(status)) throw new ContactsApiError("CardDAV", status);
        return { status, url: address.href, text: await readText(response, RESPONSE_BYTES_MAX) };
      }
      await response.body?.cancel();
      const location = response.headers.get("location");
      if (!location) return { status, url: address.href, text: "" };
      address = new URL(location, address);
    }
    throw new Error("CardDAV: too many redirects");
  }

  /**
   * The error for a host that may not get the password. If it looks like a CardDAV server, the user can confirm it;
   * otherwise it counts as not found.
   */
  private async untrustedFailure(address: URL, response: Response): Promise<Error> {
    await response.body?.cancel();
    const isCardDav =
      response.status === 207 || (response.status === 401 && (await this.isCardDavServer(address)));
    return isCardDav
      ? new CardDavUnconfirmedError(address.origin + address.pathname)
      : new CardDavNotFoundError();
  }

  /**
   * Any web site can ask for a password. A CardDAV server redirects the well-known address, or identifies
   * itself.
   */
  private async isCardDavServer(address: URL): Promise<boolean> {
    if (!address.pathname.includes(WELL_KNOWN)) return true;
    const { headers, body } = await this.send("OPTIONS", address);
    await body?.cancel();
    return /\baddressbook\b/i.test(headers.get("dav") ?? "");
  }

  private async send(method: string, address: URL, body?: string, depth?: string): Promise<Response> {
    const { fetch: fetchUrl = fetch, signal } = this.options;
    const { hostname, href } = address;
    if (!isSecureUrl(address)) throw new Error("CardDAV needs an HTTPS server");
    const isTrusted = this.options.isTrustedHost(hostname);
    // A remote server must not redirect us to other programs on this computer.
    if (isLoopbackHost(hostname) && !isTrusted) throw new Error("CardDAV leads into this computer");

    const timeout = new AbortController();
    const timer = setTimeout(() => timeout.abort(), RESPONSE_TIMEOUT_MS);
    try {
      return await fetchUrl(href, {
        method,
        headers: {
          "user-agent": "NuveloMail-CardDAV/1",
          accept: "application/xml, text/xml, text/vcard, */*",
          ...(body !== undefined && { "content-type": "application/xml; charset=utf-8" }),
          ...(depth !== undefined && { depth }),
          ...(isTrusted && { authorization: this.authHeader }),
        },
        ...(body !== undefined && { body }),
        redirect: "manual",
        signal: signal ? AbortSignal.any([signal, timeout.signal]) : timeout.signal,
      });
    } finally {
      clearTimeout(timer);
    }
  }

  /** Sends a request that expects a multistatus response; any other response yields no resources. */
  async requestMultistatus(
    method: "PROPFIND" | "REPORT",
    url: string,
    body: string,
    depth: "0" | "1",
  ): Promise<MultistatusReply> {
    const reply = await this.request(method, url, body, depth);
    const found =
      reply.status === 207
        ? await parseMultistatus(reply.text, reply.url)
        : { responses: [], syncToken: null };
    return { ...reply, ...found };
  }

  async propfind(url: string, props: string, depth: "0" | "1"): Promise<MultistatusReply> {
    const body = davBody("d:propfind", `<d:prop>${props}</d:prop>`);
    const response = await this.requestMultistatus("PROPFIND", url, body, depth);
    if (response.status === 401 || response.status === 403) throw new CardDavAuthError();
    return response;
  }
}
