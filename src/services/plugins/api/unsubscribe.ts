import { parseMailto } from "../../../common/mailto";
import type { HeaderMap } from "../../../common/records/categories";
import { publicFetch, publicOrLoopbackFetch } from "../../../core/publicFetch";

const RESPONSE_TIMEOUT_MS = 15_000;
const ADDRESS_MAX = 320;

interface UnsubscribeWays {
  /** The URL that unsubscribes with one POST request, without a confirmation. */
  oneClick: string | null;
  links: string[];
  mailto: { address: string; subject: string; body: string }[];
}

/** Parses the ways to unsubscribe that a mailing list offers (RFC 2369 and RFC 8058). */
export function parseListUnsubscribe(headers: HeaderMap, allowLoopback: boolean): UnsubscribeWays {
  const header = (wanted: string) => {
    const values = Object.entries(headers).filter(([name]) => name.toLowerCase() === wanted);
    return values.map(([, value]) => value.replace(/\r?\n[ \t]*/g, " ")).join(", ");
  };
  const links: string[] = [];
  const mailto: UnsubscribeWays["mailto"] = [];
  for (const [, given] of header("list-unsubscribe").matchAll(/<([^<>]*)>/g)) {
    const target = given!.trim();
    if (!URL.canParse(target)) continue;
    const url = new URL(target);
    if (url.protocol === "mailto:") {
      const mail = mailOf(target);
      if (mail) mailto.push(mail);
    } else if (isLink(target, allowLoopback) && !url.username && !url.password) {
      links.push(url.href);
    }
  }
  const isOneClick = /^\s*List-Unsubscribe\s*=\s*One-Click\s*$/i.test(header("list-unsubscribe-post"));
  return { oneClick: (isOneClick && links[0]) || null, links, mailto };
}

const isLink = (target: string, allowLoopback: boolean) =>
  /^https:\/\//i.test(target) || (allowLoopback && /^http:\/\/(?:127\.0\.0\.1|localhost)[:/]/i.test(target));

function mailOf(target: string): UnsubscribeWays["mailto"][number] | null {
  // Lists often write a space as "+", as in a web address.
  const link = parseMailto(target.replace(/\?.*/s, (query) => query.replaceAll("+", "%20")));
  const [address = "", ...others] = link?.to ?? [];
  // A "%" is left where the address can't be decoded.
  const isUsable = address.length <= ADDRESS_MAX && /^[^\s@%]+@[^\s@%]+\.[^\s@%]+$/.test(address);
  if (!link || !isUsable || others.length > 0) return null;
  return {
    address,
    subject: (link.subject || "unsubscribe").slice(0, 200),
    body: link.text.slice(0, 1000),
  };
}

/** Whether a name belongs to this computer or its network, whatever address it has. IPv6 addresses count as well. */
function isLocalName(host: string): boolean {
  const name = host.replace(/\.$/, "");
  return !name.includes(".") || /\.(?:localhost|local)$/.test(name);
}

/** The address comes from a mail: it must not lead into the user's own network. */
export async function unsubscribeByPost(url: string, allowLoopback: boolean) {
  const { hostname: host } = new URL(url);
  const failure = { method: "one-click", ok: false, status: 0, host };
  if (isLocalName(host) && !allowLoopback) return failure;
  const post = allowLoopback ? publicOrLoopbackFetch : publicFetch;
  try {
    const { status, body } = await post(url, {
      headers: { "content-type": "application/x-www-form-urlencoded" },
      // With a body, the request is a POST, and its redirects aren't followed.
      body: "List-Unsubscribe=One-Click",
      signal: AbortSignal.timeout(RESPONSE_TIMEOUT_MS),
    });
    await body?.cancel();
    return { ...failure, ok: status >= 200 && status < 400, status };
  } catch {
    return failure;
  }
}
