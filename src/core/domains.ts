import { domainToASCII } from "node:url";
import { memo } from "./memo";

const SECOND_LEVEL_SUFFIX = /^(?:co|com|ac|or|go|in|net|org|gov|edu|ne|mi|gob|nic)$/;

const withoutBrackets = (host: string) => host.replace(/^\[/, "").replace(/\]$/, "");

export function isIp(host: string): boolean {
  const text = withoutBrackets(host);
  return /^[0-9]{1,3}(?:\.[0-9]{1,3}){3}$/.test(text) || (text.includes(":") && /^[0-9a-f:.]+$/i.test(text));
}

const PRIVATE_IP = /^(?:0|10|127|169\.254|192\.168|172\.(?:1[6-9]|2\d|3[01]))\.|^(?:::1$|f[cd]|fe80)/i;

/** Whether an IP address is in this computer or its network. */
export const isPrivateIp = (ip: string): boolean => PRIVATE_IP.test(withoutBrackets(ip));

/** The address with its domain in ASCII, the form that every server accepts. */
export function withAsciiDomain(address: string): string {
  const at = address.lastIndexOf("@") + 1;
  const domain = address.slice(at);
  return address.slice(0, at) + (domainToASCII(domain) || domain);
}

/** Whether the host is this computer, as with a bridge to a provider without IMAP. */
export function isLoopbackHost(host: string): boolean {
  const name = withoutBrackets(host.trim().toLowerCase());
  return name === "localhost" || name === "::1" || /^127(\.\d+){3}$/.test(name);
}

/** Whether traffic to this URL is safe from eavesdropping: it is encrypted, or never leaves this computer. */
export const isSecureUrl = ({ protocol, hostname }: Pick<URL, "protocol" | "hostname">): boolean =>
  protocol === "https:" || (protocol === "http:" && isLoopbackHost(hostname));

/** The part of a host that someone registered, as "shop.co.th" in "www.shop.co.th". */
export const registrableDomain = memo((host) => {
  const text = withoutBrackets(host.toLowerCase().replace(/\.$/, ""));
  if (!text || isIp(text)) return text;
  const labels = text.split(".").filter((label) => label);
  const twoLevel = /^[a-z]{2}$/.test(labels.at(-1) ?? "") && SECOND_LEVEL_SUFFIX.test(labels.at(-2) ?? "");
  return labels.slice(twoLevel ? -3 : -2).join(".");
});

/** The name that was registered, without its suffix. */
export function nameLabel(host: string): string {
  return registrableDomain(host).split(".", 1)[0] ?? "";
}
