import type { HeaderMap } from "../../common/records/categories";
import type { AuthResults } from "../../common/records/messages";
import { isIp, registrableDomain } from "../domains";

/** Microsoft's servers leave their name out of the field. */
const UNNAMED_AUTHOR = "outlook.com";

const SPF = ["pass", "fail", "softfail", "neutral", "none"] as const;
const DKIM_DMARC = ["pass", "fail", "none"] as const;

/** A header field, with its name in lower case. */
interface Field {
  name: string;
  value: string;
}

/**
 * Reads the Authentication-Results from a header's fields, given in their original order; the first that
 * names a method decides it. Anyone can write such a field, so a "pass" counts only from the servers that
 * received the mail. A failure always counts.
 */
export function parseAuthResults(fields: readonly Field[]): AuthResults {
  const isOwn = readReceiver(fields);
  const results = fields.filter(({ name }) => name === "authentication-results");
  const read = <Word extends string>(method: string, words: readonly Word[]): Word | "unknown" => {
    const pattern = new RegExp(`\\b${method}=([a-z]+)`, "i");
    for (const field of results) {
      const found = pattern.exec(field.value)?.[1]?.toLowerCase();
      if (!found) continue;
      const word = words.find((one) => one === found) ?? "unknown";
      return word === "pass" && !isOwn(field) ? "unknown" : word;
    }
    return "unknown";
  };
  return { spf: read("spf", SPF), dkim: read("dkim", DKIM_DMARC), dmarc: read("dmarc", DKIM_DMARC) };
}

/** Reads the results from a header map, which doesn't preserve the order of fields; null when it has none. */
export function parseAuthHeader(headers: HeaderMap | null | undefined): AuthResults | null {
  const fieldsOf = (name: string) =>
    headers?.[name] ? headers[name].split("\n").map((value) => ({ name, value })) : [];
  const results = fieldsOf("authentication-results");
  return results.length > 0 ? parseAuthResults([...fieldsOf("received"), ...results]) : null;
}

/**
 * Checks whether a field was written by the servers that received the mail. Each server adds its fields at
 * the top, so everything above the first hop from outside is theirs. Some add theirs below it, but then under
 * their own name.
 */
function readReceiver(fields: readonly Field[]): (field: Field) => boolean {
  const hops = fields.filter(({ name }) => name === "received");
  if (hops.length === 0) return () => true;
  const entry = hops.find(({ value }) => cameFromOutside(value));
  const above = new Set(entry ? fields.slice(0, fields.indexOf(entry)) : []);
  const inside = entry ? hops.slice(0, hops.indexOf(entry) + 1) : hops;
  const own = new Set(inside.map(({ value }) => receiverIn(value)));
  return (field) => above.has(field) || own.has(authorOf(field));
}

const IPV4 = /(?<![\d.])\d{1,3}(?:\.\d{1,3}){3}(?![\d.])/g;
const IPV6 = /(?<![\da-f:.])(?:[\da-f]{1,4}:+){2,7}[\da-f]{1,4}/gi;
const PRIVATE = /^(?:0|10|127|169\.254|192\.168|172\.(?:1[6-9]|2\d|3[01]))\.|^(?:::1$|f[cd]|fe80)/i;

/** Whether a hop may have come from the internet. Inside a provider's network, servers give private addresses or none. */
function cameFromOutside(received: string): boolean {
  const [, sender, receiver = ""] = /^\s*from\s(.*?)(?:\sby\s+(\S+)|$)/is.exec(received) ?? [];
  if (sender === undefined) return false;
  const addresses = [...(sender.match(IPV4) ?? []), ...(sender.match(IPV6) ?? [])];
  if (addresses.length === 0) return `${sender}${receiver}`.includes(".");
  return addresses.some((address) => !PRIVATE.test(address));
}

function authorOf({ value }: Field): string {
  const name = /^\s*([^\s;]+)/.exec(value.toLowerCase())?.[1] ?? "";
  return registrableDomain(name.includes("=") ? UNNAMED_AUTHOR : name);
}

/** Inner hops give bare names and numbers. */
function receiverIn(received: string): string | undefined {
  const host = /\bby\s+([^\s;()]+)/.exec(received.toLowerCase().replace(/\([^()]*\)/g, " "))?.[1];
  return host?.includes(".") && !isIp(host) ? registrableDomain(host) : undefined;
}
