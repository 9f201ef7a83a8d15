import type { HeaderMap } from "../../common/records/categories";
import type { AuthResults, EmailAddress } from "../../common/records/messages";
import { isIp, isPrivateIp, registrableDomain, withAsciiDomain } from "../domains";

/** Microsoft's servers leave their name out of the field. */
const MICROSOFT_DOMAIN = "outlook.com";

/**
 * Providers that add their results to all mail, but below a "Received" field. With any other server, a field there may
 * come from the sender, whatever name it has.
 */
const KNOWN_PROVIDERS = new Set([
  "google.com",
  "icloud.com",
  "messagingengine.com",
  "protonmail.ch",
  "yahoo.com",
  MICROSOFT_DOMAIN,
]);

/** Google puts all results into one field, without a DMARC result if the sender's domain has no record. */
const GOOGLE_DOMAIN = "google.com";

/** Apple's servers have other names than its results. */
const APPLE_SERVER = /\.me\.com$|^p\d+-(?:mailgateway|icloudmta)-/;

/** More than any server writes in one field. */
const SECTIONS_MAX = 100;

const SPF = ["pass", "fail", "softfail", "neutral", "none"] as const;
const DKIM_DMARC = ["pass", "fail", "none"] as const;

export const UNKNOWN_AUTH: AuthResults = { spf: "unknown", dkim: "unknown", dmarc: "unknown" };

/** A header field, with its name in lower case. */
interface Field {
  name: string;
  value: string;
}

interface Result {
  field: Field;
  method: string;
  word: string;
  /** The sender's domain that was checked, if the server names it. */
  domain: string | undefined;
}

/**
 * Reads the Authentication-Results from a header's fields, given in their original order; the first that
 * names a method decides it. Anyone can write such a field, so a "pass" counts only from the servers that
 * received the mail, and only for the sender that is shown, if one is given. A failure always counts.
 */
export function parseAuthResults(headerFields: readonly Field[], from?: EmailAddress | null): AuthResults {
  const fields = headerFields.map(({ name, value }) => ({ name, value: markUnusualBlanks(value) }));
  const resultFields = fields.filter(({ name }) => name === "authentication-results");
  const receiver = fieldsByReceiver(fields);
  const provenFields = headerFields.some(mayAddResults) ? [] : resultFields.filter(receiver.wrote);
  const receiverFields = new Set(
    provenFields.length > 0 ? provenFields : resultFields.filter(receiver.mayHaveWritten),
  );
  const results = resultFields.flatMap(resultsIn);
  const senderFields = fields.filter(({ name }) => name === "from");
  const hasOneDomain = senderFields.length <= 1 && new Set(senderFields.flatMap(domainsIn)).size <= 1;
  const read = <Word extends string>(method: string, words: readonly Word[]): Word | "unknown" => {
    const found = results.filter((result) => result.method === method);
    // A server gives one DMARC result. If there are two in its name, the sender wrote the better one.
    const worse =
      method === "dmarc" &&
      found.find((result) => receiverFields.has(result.field) && result.word !== "pass");
    const result = worse || found[0];
    if (
      result?.word === "pass" &&
      !(receiverFields.has(result.field) && hasOneDomain && isAbout(result, from))
    )
      return "unknown";
    return words.find((word) => word === result?.word) ?? "unknown";
  };
  const auth = { spf: read("spf", SPF), dkim: read("dkim", DKIM_DMARC), dmarc: read("dmarc", DKIM_DMARC) };
  // Results that the sender may have written can warn, but prove nothing.
  return provenFields.length > 0 || findFailedAuthCheck(auth) ? auth : UNKNOWN_AUTH;
}

/**
 * Only spaces, tabs and line ends separate words in a header. Servers copy what the sender calls itself, and with other
 * blanks in it, such as no-break spaces, one name could look like several words of the server's own.
 */
const markUnusualBlanks = (value: string) => value.replace(/[^\S \t\r\n]|\r(?!\n)/g, "?");

/**
 * The domains of the addresses in a field, even where only names belong: of "one @ a.example <two@b.example>" and of
 * "one@a.example@b.example", some servers read the first one and others the second. "Bob @ Firm" is only a name.
 */
const domainsIn = ({ value }: Field): string[] =>
  [...withoutComments(value).matchAll(/@\s*([^\s<>,;:@]+\.[^\s<>,;:@]+)/g)].map(([, domain]) =>
    registeredDomain(domain!),
  );

/**
 * Whether the sender could add results of his own through this field: many servers copy his address and the signer's
 * identity into theirs, and a semicolon there starts the next result. In an identity it is encoded; honest ones encode
 * only equals signs ("=3D").
 */
function mayAddResults({ name, value }: Field): boolean {
  if (name === "return-path") return /[;"()]/.test(value);
  return name === "dkim-signature" && /(?:^|;)\s*i\s*=[^;]*=(?!3D)/i.test(value);
}

/** The check by which the receiving server found that a mail may not come from its sender; null when none failed. */
export function findFailedAuthCheck({ dmarc, spf, dkim }: AuthResults): keyof AuthResults | null {
  if (dmarc === "fail") return "dmarc";
  if (dmarc === "pass") return null;
  if (spf === "fail" && dkim !== "pass") return "spf";
  return dkim === "fail" && spf !== "pass" ? "dkim" : null;
}

/**
 * Whether a mail failed only DMARC checks whose policy asks for no action. Servers write it as "p=none", "policy=none" or
 * "action=none". A domain can have a stricter one for its subdomains ("sp").
 */
export function asksForNoAction(headers: HeaderMap, senderHost: string): boolean {
  const failures = headers["authentication-results"]?.match(/\bdmarc=fail\b[^;\n]*/gi) ?? [];
  const isSubdomain = registrableDomain(senderHost) !== senderHost;
  return (
    failures.length > 0 &&
    failures.every(
      (failure) =>
        /(?<![\w.-])(?:p|policy|action)=none\b/i.test(failure) &&
        !(isSubdomain && /\bsp=(?!none)/i.test(failure)),
    )
  );
}

/**
 * The results of a field (RFC 8601). Each follows a semicolon. The same words elsewhere may be the sender's, since
 * servers copy addresses and names into comments and properties.
 */
function resultsIn(field: Field): Result[] {
  return withoutComments(field.value)
    .split(";", SECTIONS_MAX)
    .flatMap((section) => {
      const [, method, word] = /^\s*([a-z\d-]+)\s*(?:\/\s*\d+\s*)?=\s*([a-z]+)(?!\S)/i.exec(section) ?? [];
      if (!method || !word) return [];
      const domain = /\sheader\.from\s*=\s*(?:\S*@)?([^\s@<>]+)/i.exec(section)?.[1];
      return { field, method: method.toLowerCase(), word: word.toLowerCase(), domain };
    });
}

/** Leaves out comments, which can be nested, and quoted texts. */
function withoutComments(value: string): string {
  let text = "";
  let depth = 0;
  let isQuoted = false;
  for (let at = 0; at < value.length; at++) {
    const char = value.charAt(at);
    if (char === "\\") at++;
    else if (isQuoted) isQuoted = char !== '"';
    else if (char === "(") depth++;
    else if (char === ")" && depth > 0) depth--;
    else if (depth > 0) continue;
    else if (char === '"') isQuoted = true;
    else text += char;
    if (char === ")") text += " ";
  }
  return text;
}

/**
 * Whether the result is about the sender that is shown. A mail can name several, and the server checks one. It has
 * checked nobody whose address can't be read, or holds another: '"service@bank.example"@evil.example'.
 */
function isAbout({ domain }: Result, from: EmailAddress | null | undefined): boolean {
  if (!domain || from === undefined) return true;
  return registeredDomain(domain) === registeredDomain(from?.email.split("@")[1] ?? "");
}

const registeredDomain = (name: string) => registrableDomain(withAsciiDomain(name));

/** Reads the results from a header map, which doesn't preserve the order of fields; null when it has none. */
export function parseAuthHeader(headers: HeaderMap | null | undefined): AuthResults | null {
  const fieldsOf = (name: string) =>
    headers?.[name] ? headers[name].split("\n").map((value) => ({ name, value })) : [];
  const results = fieldsOf("authentication-results");
  if (results.length === 0) return null;
  const others = ["return-path", "received", "dkim-signature"].flatMap(fieldsOf);
  return parseAuthResults([...others, ...results]);
}

/**
 * Tells which fields the servers that received the mail wrote. Each server adds its fields at the top, so what is above
 * all hops is certainly theirs. What is above the first hop from outside should be, but a server behind a gateway takes
 * every sender for a neighbour.
 */
function fieldsByReceiver(fields: readonly Field[]) {
  const hops = fields.filter(({ name }) => name === "received");
  const entryHop = hops.find(({ value }) => cameFromOutside(value));
  const inside = entryHop ? hops.slice(0, hops.indexOf(entryHop) + 1) : hops;
  const receiverDomains = inside.flatMap(({ value }) => receiverIn(value) ?? []);
  const above = (hop: Field | undefined) => new Set(hop ? fields.slice(0, fields.indexOf(hop)) : []);
  const arrival = hops[isLmtpDelivery(hops[0], hops[1]) ? 1 : 0];
  const [aboveEntry, aboveAll] = [above(entryHop), arrival ? above(arrival) : new Set(fields)];
  const [provider = ""] = receiverDomains;
  const providerFields = KNOWN_PROVIDERS.has(provider)
    ? fields.filter((field) => field.name === "authentication-results" && authservDomain(field) === provider)
    : [];
  const trustedProviderFields = new Set(
    provider === GOOGLE_DOMAIN ? providerFields.slice(0, 1) : providerFields,
  );
  return {
    wrote: (field: Field) => aboveAll.has(field) || trustedProviderFields.has(field),
    mayHaveWritten: (field: Field) =>
      aboveAll.has(field) || aboveEntry.has(field) || receiverDomains.includes(authservDomain(field)),
  };
}

const IPV4 = /(?<![\d.])\d{1,3}(?:\.\d{1,3}){3}(?![\d.])/g;
const IPV6 = /(?<![\da-f:.])(?:[\da-f]{1,4}:+){2,7}[\da-f]{1,4}/gi;

/** Whether a hop may have come from the internet. Inside a provider's network, servers give private addresses or none. */
function cameFromOutside(received: string): boolean {
  const [, sender, receiver = ""] = /^\s*from\s(.*?)(?:\sby\s+(\S+)|$)/is.exec(received) ?? [];
  if (sender === undefined) return false;
  const addresses = [...(sender.match(IPV4) ?? []), ...(sender.match(IPV6) ?? [])];
  if (addresses.length === 0) return `${sender}${receiver}`.includes(".");
  return addresses.some((address) => !isPrivateIp(address));
}

function authservDomain({ value }: Field): string {
  const name = /^\s*([^\s;]+)/.exec(value.toLowerCase())?.[1] ?? "";
  return registrableDomain(name.includes("=") ? MICROSOFT_DOMAIN : name);
}

/** Whether the mail server only passed the mail on to the mailbox, by LMTP. Its results are then below that hop. */
function isLmtpDelivery(delivery: Field | undefined, arrival: Field | undefined): boolean {
  const [, server] = /^\s*from\s+(\S+)\s/i.exec(delivery?.value ?? "") ?? [];
  const isLmtp = /(?<!\S)by\s+\S+\s+with\s+lmtp/.test(receiverPart(delivery?.value ?? ""));
  return isLmtp && arrival !== undefined && server?.toLowerCase() === hostIn(arrival.value);
}

/** The host that received the mail. */
const hostIn = (received: string): string | undefined =>
  /(?<!\S)by\s+([^\s;]+)/.exec(receiverPart(received))?.[1];

/**
 * What the receiving server says about itself. The name after "from" is the sender's choice, even "by", and the comments
 * can hold the sender's certificate.
 */
const receiverPart = (received: string) =>
  withoutComments(received.toLowerCase().replace(/^\s*from\s+\S+/, ""));

/** Inner hops give bare names, private names and numbers. */
function receiverIn(received: string): string | undefined {
  const host = hostIn(received);
  if (host && APPLE_SERVER.test(host)) return "icloud.com";
  return host && /\.(?!internal$|local$)[^.]+$/.test(host) && !isIp(host)
    ? registrableDomain(host)
    : undefined;
}
