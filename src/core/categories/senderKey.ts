import { normalizeEmail } from "../../common/addresses";
import { SENDER } from "../store/sender";

const DOMAIN_KEY = /^@[a-z0-9-]+(?:\.[a-z0-9-]+)+$/;

/** The form in which a sender is stored: an address, or "@" and a domain without its subdomains. */
export function senderKey(text: string): string | null {
  const key = text.trim().toLowerCase();
  if (key.startsWith("@")) return DOMAIN_KEY.test(key) ? key : null;
  return normalizeEmail(key);
}

/** The SQL condition that a message comes from a sender; it takes `senderParam(key)`. */
export function fromSender(key: string): string {
  const match = key.startsWith("@") ? "LIKE ? ESCAPE '\\'" : "= ?";
  return `rowid IN (SELECT rowid FROM messages WHERE ${SENDER} ${match})`;
}

export function senderParam(key: string): string {
  return key.startsWith("@") ? `%${key.replace(/[\\%_]/g, "\\$&")}` : key;
}
