import { withoutBidiOverrides, withoutInvisibleChars } from "./html/withoutInvisibleChars";

const EMAIL_MAX = 254;
const NAME_MAX = 200;

/**
 * Extracts the bare lower-case address from a header, a card or a spreadsheet cell; null if there is none.
 */
export function normalizeEmail(raw: string | null | undefined): string | null {
  let text = (raw ?? "").trim();
  text = /<([^<>]+)>/.exec(text)?.[1]?.trim() ?? text;
  text = text.replace(/^mailto:/i, "").toLowerCase();
  if (text.length > EMAIL_MAX || /\s/.test(text)) return null;
  const at = text.lastIndexOf("@");
  return at > 0 && text.includes(".", at + 1) ? text : null;
}

/** The normalised addresses in their original order, without duplicates or invalid ones. */
export function uniqueEmails(list: readonly string[]): string[] {
  return [...new Set(list.map(normalizeEmail))].filter((email) => email !== null);
}

/** Tidies a display name. A name that only repeats the address is dropped. */
export function cleanName(name: string | null | undefined, email?: string): string {
  const text = (name ?? "").replace(/\s+/g, " ").trim().replace(/^["']/, "").replace(/["']$/, "").trim();
  return text.toLowerCase() === email?.toLowerCase() ? "" : text.slice(0, NAME_MAX);
}

const ADDRESS_AT_END = /(?:^|\s*[<([])["'<([\s]*[^\s@"'<>([]+@[^\s@"'<>.]+\.[^\s@"'<>)\]]+["'>)\]\s]*$/;

/**
 * Cleans a display name chosen by a stranger. An address that stands alone or in brackets at its end is dropped, since it
 * would be taken for the real one. An invisible name becomes an empty one.
 */
export function safeDisplayName(text = ""): string {
  const name = withoutBidiOverrides(text.slice(0, NAME_MAX));
  const visible = withoutInvisibleChars(name).trim();
  const withoutAddress = visible.replace(ADDRESS_AT_END, "");
  return withoutAddress && withoutAddress === visible ? name : withoutAddress;
}

/** Like `normalizeEmail`, but also accepts local network addresses such as "root@server". Empty for anything else. */
export function cleanAddress(text: string | null | undefined): string {
  const address = (text ?? "")
    .trim()
    .replace(/^</, "")
    .replace(/>$/, "")
    .trim()
    .toLowerCase()
    .replace(/\.$/, "");
  const at = address.lastIndexOf("@");
  return at > 0 && at < address.length - 1 && !/\s/.test(address) ? address : "";
}

/** The address without its plus tag, so that all of a person's tagged addresses count as one. */
export function normalizeSender(text: string | null | undefined): string {
  const address = cleanAddress(text);
  const at = address.lastIndexOf("@");
  const plus = address.indexOf("+", 1);
  return plus > 0 && plus < at ? address.slice(0, plus) + address.slice(at) : address;
}

/** The part after the at sign, in lower case; empty when there is none. */
export function domainOfEmail(email: string): string {
  const address = email.trim().toLowerCase();
  const at = address.lastIndexOf("@");
  return at > 0 ? address.slice(at + 1) : "";
}

/** Whether a host is the domain or one of its subdomains; both in lower case. */
export function isSameOrSubdomain(host: string, domain: string): boolean {
  return host === domain || host.endsWith(`.${domain}`);
}
